import { basename } from "node:path";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { LocalEmbedInferenceResult, LocalEmbedInferenceTask } from "../local-embed-task.ts";
import type { LocalLlamaStatusStore } from "../local-llama-status-store.ts";
import { DEFAULT_DIMENSIONS } from "./cloud-embedding-provider.ts";
import type { ApiKeyCheck, EmbeddingIntent, EmbeddingProvider } from "./embedding-provider.ts";

export interface LocalLlamaProviderOptions {
  /** Of the GGUF file. */
  readonly modelPath: string;
  readonly workerPool: Pick<WorkerPoolSubsystem, "runTask">;
  readonly dimensions?: number | undefined;
  readonly logger?: NamedLogger | undefined;
  readonly statusStore?: LocalLlamaStatusStore | undefined;
}

const SYSTEM_CONTEXT = { id: "local-llama-embedding", type: "app", actorId: "system" } as const;

/** A model on this machine. It is loaded in a worker's thread, which keeps it for the next texts. */
export class LocalLlamaEmbeddingProvider implements EmbeddingProvider {
  readonly name = "local-llama";
  readonly dimensions: number;
  readonly #options: LocalLlamaProviderOptions;
  readonly #modelName: string;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.local-llama-embedding");
  // Safe for a model that nobody has tried yet: a vector of length 1 stays as it is.
  #requiresNormalization = true;
  #validated = false;
  #taskCount = 0;

  constructor(options: LocalLlamaProviderOptions) {
    this.#options = options;
    this.#modelName = basename(options.modelPath);
    this.dimensions = options.dimensions ?? DEFAULT_DIMENSIONS;
  }

  get requiresNormalization(): boolean {
    return this.#requiresNormalization;
  }

  async validateApiKey(): Promise<ApiKeyCheck> {
    const { modelPath, logger } = this.#options;
    const modelName = this.#modelName;
    if (!modelPath) return this.#refuse("LOCAL_LLAMA_NO_MODEL: model path not configured");
    try {
      const { dimensions: actual, preNormalized } = await this.dispatchInference(["probe"], "query");
      const expected = this.dimensions;
      if (actual !== expected) {
        const error = `LOCAL_LLAMA_DIM_MISMATCH: model emits ${actual}-dim vectors but vault expects ${expected}-dim`;
        logger?.error(error, { modelName, actual, expected });
        logger?.debug("Local-llama dim mismatch (full path)", { modelPath });
        return this.#refuse(error, modelName);
      }
      this.#learnNormalization(preNormalized);
      this.#reportLoaded(preNormalized);
      return { ok: true };
    } catch (failure) {
      const error = messageOf(failure);
      logger?.error("Local-llama provider validation failed", { modelName, error });
      logger?.debug("Local-llama validation failure (full path)", { modelPath });
      return this.#refuse(`LOCAL_LLAMA_LOAD_ERROR: ${error}`, modelName);
    }
  }

  async embedBatch(texts: readonly string[], intent: EmbeddingIntent): Promise<number[][]> {
    if (texts.length === 0) return [];
    const { embeddings, preNormalized } = await this.dispatchInference(texts, intent);
    if (!this.#validated) this.#learnNormalization(preNormalized);
    return embeddings as number[][];
  }

  async embedQuery(text: string): Promise<number[]> {
    const [vector] = await this.embedBatch([text], "query");
    if (!vector) throw new Error("embedBatch returned no vector for single input");
    return vector;
  }

  async dispatchInference(
    texts: readonly string[],
    intent: EmbeddingIntent,
  ): Promise<LocalEmbedInferenceResult> {
    const { modelPath, workerPool } = this.#options;
    const data: LocalEmbedInferenceTask = { kind: "inference", texts, modelPath, intent };
    const { success, result, error } = await workerPool.runTask<LocalEmbedInferenceResult>({
      taskId: this.nextTaskId("local-llama"),
      poolType: "localEmbed",
      executionContext: SYSTEM_CONTEXT,
      data,
    });
    if (!success || !result) {
      throw new Error(`LOCAL_LLAMA_LOAD_ERROR: ${error?.message ?? "unknown worker failure"}`);
    }
    if (result.kind !== "inference") {
      throw new Error(`LOCAL_LLAMA_LOAD_ERROR: expected inference result, got ${result.kind}`);
    }
    return result;
  }

  nextTaskId(prefix: string): string {
    this.#taskCount += 1;
    return `${prefix}-${Date.now()}-${this.#taskCount}`;
  }

  #learnNormalization(preNormalized: boolean): void {
    this.#requiresNormalization = !preNormalized;
    this.#validated = true;
  }

  #reportLoaded(preNormalized: boolean): void {
    const { modelPath, logger, statusStore } = this.#options;
    const modelName = this.#modelName;
    for (const each of [logger, this.#logger]) {
      each?.info("Local-llama provider validated", {
        event: "model-loaded",
        modelName,
        dimensions: this.dimensions,
        preNormalized,
        requiresNormalization: this.#requiresNormalization,
      });
    }
    logger?.debug("Local-llama validated (full path)", { modelPath });
    statusStore?.recordLoaded({ modelName, rssBytes: readResidentMemory() });
  }

  #refuse(error: string, modelName?: string): ApiKeyCheck {
    this.#options.statusStore?.recordError({ error, ...(modelName && { modelName }) });
    return { ok: false, error };
  }
}

function readResidentMemory(): number | null {
  try {
    return process.memoryUsage.rss();
  } catch {
    return null;
  }
}
