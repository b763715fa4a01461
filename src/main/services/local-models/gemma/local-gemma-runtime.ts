/*
 * Turns a model call into a task for a worker pool and gives back the worker's answer with tool
 * call ids made distinct. `generate` finds the pool, numbers the call, packs the model path, the
 * GPU layers and the call's settings into a payload, and leaves waiting, cancelling and failing to
 * `generateOnThread`. The counter is the one thing that changes between calls; it goes into the
 * task id, which in turn goes into the tool call ids.
 */
import { generateOnThread, type ModelThreads } from "../generate-on-thread.ts";
import type { ModelCallOptions } from "../language-model.ts";
import type { LocalGemmaGenerateResult, LocalGemmaGenerateTask } from "./local-gemma-task.ts";

export interface LocalGemmaRuntimeOptions {
  /** The real path of a file that has been checked. */
  readonly modelPath: string;
  /** Asked for at each generation when it is a function. */
  readonly workerPool: ModelThreads | (() => ModelThreads | undefined);
  readonly gpuLayers?: number | undefined;
}

const EXECUTION_CONTEXT = { actorId: "local-gemma" };

/** Has a thread generate answers with one model file. */
export class LocalGemmaRuntime {
  readonly modelPath: string;
  readonly workerPool: LocalGemmaRuntimeOptions["workerPool"];
  readonly gpuLayers: number | undefined;
  taskCounter = 0;

  constructor({ modelPath, workerPool, gpuLayers }: LocalGemmaRuntimeOptions) {
    this.modelPath = modelPath;
    this.workerPool = workerPool;
    this.gpuLayers = gpuLayers;
  }

  async generate(
    modelId: string,
    options: ModelCallOptions,
    stream: boolean,
  ): Promise<LocalGemmaGenerateResult> {
    // Asked for at the time of the call, so a function may hand out a pool that didn't exist yet
    // when the runtime was constructed.
    const pool = typeof this.workerPool === "function" ? this.workerPool() : this.workerPool;
    if (!pool) throw new Error("LOCAL_GEMMA_RUNTIME_ERROR: WorkerPoolSubsystem is unavailable");
    // Calls within the same millisecond share their `Date.now()`, and the counter then keeps their
    // task ids apart.
    this.taskCounter += 1;
    const payload = {
      taskId: `local-gemma-${Date.now()}-${this.taskCounter}`,
      poolType: "localGemma",
      executionContext: EXECUTION_CONTEXT,
      data: this.#describeTask(modelId, options, stream),
    };
    const result = await generateOnThread<LocalGemmaGenerateResult>(pool, payload, {
      failureCode: "LOCAL_GEMMA_RUNTIME_ERROR",
      abortedCode: "LOCAL_GEMMA_ABORTED",
      abortSignal: options.abortSignal,
    });
    return { ...result, toolCalls: result.toolCalls.map((call) => withUniqueId(call, payload.taskId)) };
  }

  #describeTask(modelId: string, options: ModelCallOptions, stream: boolean): LocalGemmaGenerateTask {
    const { prompt, tools, toolChoice, responseFormat } = options;
    const { temperature, maxOutputTokens, topP, topK, stopSequences, seed } = options;
    return {
      kind: "generate",
      modelId,
      modelPath: this.modelPath,
      prompt,
      tools,
      toolChoice,
      responseFormat,
      stream,
      gpuLayers: this.gpuLayers,
      params: { temperature, maxOutputTokens, topP, topK, stopSequences, seed },
    };
  }
}

// The worker counts from 1 in every answer, and a conversation has many.
function withUniqueId<Call extends { readonly toolCallId: string }>(call: Call, taskId: string): Call {
  // In the third call of a runtime, "local-gemma-tool-1" becomes
  // "local-gemma-<milliseconds>-3-local-gemma-tool-1".
  return { ...call, toolCallId: `${taskId}-${call.toolCallId}` };
}
