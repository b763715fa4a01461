/*
 * Sends a prepared utility request to a thread of the worker pool and shapes what comes back into
 * a reply. The payload combines the model's path and prompt format with the limits from the
 * resource policy. Waiting, cancelling and failing are left to the shared thread helper, which
 * gets the error codes of this service. The generator keeps nothing between requests but its
 * options.
 */
import { generateOnThread, type ModelThreads } from "../generate-on-thread.ts";
import type { LocalGpuLayers } from "../llama-engine.ts";
import { traceModelPath } from "./diagnostics/trace-model-path.ts";
import type { UtilityGeneration, UtilityGenerator, UtilityReply } from "./utility-generator.ts";
import type { UtilityGenerateResult, UtilityGenerateTask } from "./worker/utility-task.ts";

/** The reply ends in the middle: callers that need all of it look for this warning. */
export const OUTPUT_TRUNCATED_WARNING = "The local model stopped at its output token limit";

const POOL_TYPE = "localUtility";
const EXECUTION_CONTEXT = { actorId: "local-utility" };

export interface WorkerPoolUtilityGeneratorOptions {
  readonly workerPool: ModelThreads;
  readonly gpuLayers?: LocalGpuLayers;
  /** 0 unless given: the same question then gets the same answer. */
  readonly temperature?: number;
}

/** Runs the utility model on a thread of the worker pool. */
export class WorkerPoolUtilityGenerator implements UtilityGenerator {
  readonly #options: WorkerPoolUtilityGeneratorOptions;

  constructor(options: WorkerPoolUtilityGeneratorOptions) {
    this.#options = options;
  }

  async generate(generation: UtilityGeneration): Promise<UtilityReply> {
    const { request, requestId, resourcePolicy, abortSignal } = generation;
    // The task is built along with the payload, so a model without a path rejects before the pool
    // is involved. A request without a priority runs as "normal", just like a background one.
    const payload = {
      taskId: `local-utility-${requestId}`,
      poolType: POOL_TYPE,
      executionContext: EXECUTION_CONTEXT,
      data: this.#createTask(generation),
      metadata: {
        correlationId: requestId,
        priority: request.priority === "foreground" ? "high" : "normal",
        timeout: resourcePolicy.timeoutMs,
      },
    } as const;
    const result = await generateOnThread<UtilityGenerateResult>(this.#options.workerPool, payload, {
      failureCode: "LOCAL_UTILITY_GENERATION_FAILED",
      abortedCode: "LOCAL_UTILITY_ABORTED",
      abortSignal,
    });
    const { text, usage, finishReason, modelPath, durationMs, loadDurationMs, rssBytes } = result;
    // The path isn't copied as such but goes through traceModelPath. The warnings key exists just
    // for replies cut at the limit: spreading false adds nothing.
    return {
      text,
      usage,
      finishReason,
      durationMs,
      loadDurationMs,
      rssBytes,
      ...traceModelPath(modelPath),
      ...(finishReason === "length" && { warnings: [OUTPUT_TRUNCATED_WARNING] }),
    };
  }

  #createTask({ prompt, model, compatibility, resourcePolicy }: UtilityGeneration): UtilityGenerateTask {
    const { gpuLayers, temperature = 0 } = this.#options;
    const { modelFamily, promptFamily } = compatibility;
    // The worker loads the model by its path, so metadata without one can't be used.
    if (!model.modelPath) {
      throw new Error("LOCAL_UTILITY_MODEL_PATH_MISSING: model metadata has no path");
    }
    // An absent prompt family leaves the worker with the chat template of the model file. GPU
    // layers are compared with undefined, so that 0 gets through.
    return {
      kind: "generate",
      modelPath: model.modelPath,
      prompt,
      ...(promptFamily && { promptFamily }),
      modelFamily,
      params: {
        maxOutputTokens: resourcePolicy.maxOutputTokens,
        contextSize: resourcePolicy.maxContextTokens,
        temperature,
      },
      ...(gpuLayers !== undefined && { gpuLayers }),
    };
  }
}
