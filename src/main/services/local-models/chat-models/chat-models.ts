import { realpath, stat } from "node:fs/promises";
import { basename } from "node:path";
import type { Llama, LlamaContext, LlamaContextOptions, LlamaModel } from "node-llama-cpp";
import type { LogAttributes, NamedLogger } from "../../../core/logging/named-logger.ts";
import { withinTime } from "../../../core/workers/within-time.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { rejectOnAbort } from "../../../libs/reject-on-abort.ts";
import { findModelFileFault } from "../gguf/find-model-file-fault.ts";
import { closeLlamaEngine, type LocalGpuLayers, openLlamaEngine } from "../llama-engine.ts";
import { refuseOversizedModel } from "./refuse-oversized-model.ts";

const LOAD_TIMEOUT_MS = 120_000;

export interface ChatModelRequest {
  readonly modelPath: string;
  readonly gpuLayers?: LocalGpuLayers | undefined;
  /** In tokens. A model that is loaded already keeps its own. */
  readonly contextSize?: LlamaContextOptions["contextSize"] | undefined;
}

export interface LoadedChatModel {
  /** Of the file itself, whatever links lead to it. */
  readonly modelPath: string;
  readonly model: LlamaModel;
  readonly context: LlamaContext;
  readonly loadDurationMs: number;
  /** What the process held in memory afterwards. */
  readonly rssBytes: number;
}

export interface ModelDisposal {
  readonly kind: "dispose";
  readonly hadCachedContext: boolean;
  /** Whether all of it was released. */
  readonly disposed: boolean;
  readonly errors?: readonly string[];
}

interface Load {
  readonly modelPath: string;
  readonly completion: Promise<LoadedChatModel>;
  /** Ends it where nobody can use the model any more. */
  abort(): void;
}

export interface ChatModelsOptions {
  /** Begins the code of every error, such as "LOCAL_UTILITY". */
  readonly errorPrefix: string;
  /** How the log calls the models, such as "local utility". */
  readonly title: string;
  /** Throws for a file that must not be loaded. What it answers is logged with the model. */
  readonly checkFile?: (modelPath: string) => Promise<LogAttributes>;
  readonly engine?: { open(): Promise<Pick<Llama, "loadModel" | "getVramState">>; close(): Promise<void> };
}

/**
 * Keeps a thread's chat model loaded between its tasks, one model at a time. Native code can't be interrupted, so a
 * cancelled task ends at once while the engine finishes its step; whoever needs the model next waits for that.
 */
export class ChatModels {
  readonly #options: ChatModelsOptions;
  readonly #engine: NonNullable<ChatModelsOptions["engine"]>;
  #loaded: LoadedChatModel | undefined;
  #load: Load | undefined;
  /** A file that failed is not tried again until it has changed or another one was, as each attempt can take minutes. */
  #lastFailure: { readonly modelPath: string; readonly edition: string; readonly error: unknown } | undefined;
  /** What the engine is still busy with, which must not be cut off. */
  readonly #engineWork = new Set<Promise<unknown>>();

  constructor(options: ChatModelsOptions) {
    this.#options = options;
    this.#engine = options.engine ?? { open: openLlamaEngine, close: closeLlamaEngine };
  }

  /** Fails with the signal's reason as soon as that fires. The work gets the signal's news by itself. */
  async withModel<Result>(
    request: ChatModelRequest,
    signal: AbortSignal,
    logger: NamedLogger,
    work: (model: LoadedChatModel) => Promise<Result>,
  ): Promise<Result> {
    const model = await rejectOnAbort(signal, () => this.#loadOrReuse(request, signal, logger));
    return rejectOnAbort(signal, () => this.#track(this.#runWork(model, signal, logger, work)));
  }

  async dispose(logger: NamedLogger): Promise<ModelDisposal> {
    const model = this.#loaded;
    this.#load?.abort();
    this.#forgetAll();
    // The thread may end after this.
    await this.#untilEngineIsIdle();
    const errors = model ? await this.#disposeModel(model, logger) : [];
    logger.info(`Disposed ${this.#options.title} context`, {
      hadCachedContext: model !== undefined,
      errorCount: errors.length,
    });
    return {
      kind: "dispose",
      hadCachedContext: model !== undefined,
      disposed: errors.length === 0,
      ...(errors.length > 0 && { errors }),
    };
  }

  async #loadOrReuse(
    request: ChatModelRequest,
    signal: AbortSignal,
    logger: NamedLogger,
  ): Promise<LoadedChatModel> {
    const modelPath = await realpath(request.modelPath).catch(() => request.modelPath);
    for (;;) {
      signal.throwIfAborted();
      const failure = this.#lastFailure;
      if (failure?.modelPath === modelPath && failure.edition === (await readEdition(modelPath))) {
        throw failure.error;
      }
      if (this.#load?.modelPath === modelPath) return this.#waitFor(this.#load.completion);
      if (this.#load) {
        // A cancelled task began it, and there is no room for two.
        this.#load.abort();
        await this.#waitFor(this.#load.completion.catch(() => {}));
        continue;
      }
      await this.#untilEngineIsIdle();
      signal.throwIfAborted();
      if (this.#loaded?.modelPath === modelPath) return this.#loaded;
      return this.#waitFor(this.#startLoad({ ...request, modelPath }, logger));
    }
  }

  #waitFor<Result>(load: Promise<Result>): Promise<Result> {
    const expiry = `${this.#options.errorPrefix}_LOAD_ERROR: model load exceeded ${LOAD_TIMEOUT_MS}ms timeout`;
    return withinTime(LOAD_TIMEOUT_MS, expiry, load);
  }

  /** A load goes on when its task is cancelled, and serves the next one. */
  #startLoad(request: ChatModelRequest, logger: NamedLogger): Promise<LoadedChatModel> {
    const { modelPath } = request;
    this.#lastFailure = undefined;
    const controller = new AbortController();
    const edition = readEdition(modelPath);
    const completion = this.#loadModel(request, controller.signal, logger).then(
      async (model) => {
        if (this.#load !== load) {
          await this.#disposeModel(model, logger);
          throw new Error(`${this.#options.errorPrefix}_LOAD_STALE: loaded context was superseded`);
        }
        this.#load = undefined;
        this.#loaded = model;
        return model;
      },
      async (error) => {
        const failure = { modelPath, edition: await edition, error };
        if (this.#load === load) {
          this.#load = undefined;
          this.#lastFailure = failure;
        }
        throw error;
      },
    );
    const load: Load = { modelPath, completion, abort: () => controller.abort() };
    this.#load = load;
    return this.#track(completion);
  }

  async #loadModel(
    request: ChatModelRequest,
    signal: AbortSignal,
    logger: NamedLogger,
  ): Promise<LoadedChatModel> {
    const { modelPath, gpuLayers = "auto", contextSize } = request;
    const modelName = basename(modelPath);
    const startedAt = performance.now();
    const details = await this.#options.checkFile?.(modelPath);
    const fault = await findModelFileFault(modelPath);
    if (fault) throw this.#createLoadError(`model file can't be used: ${fault}`);
    const previous = this.#loaded;
    this.#loaded = undefined;
    if (previous) await this.#disposeModel(previous, logger);
    try {
      const engine = await this.#engine.open();
      await refuseOversizedModel(modelPath, engine);
      const model = await engine.loadModel({ modelPath, gpuLayers, loadSignal: signal });
      if (typeof model?.createContext !== "function" || typeof model.dispose !== "function") {
        throw new Error("the llama.cpp binding returned an unexpected model shape");
      }
      const context = await model.createContext({
        createSignal: signal,
        ...(contextSize && { contextSize }),
      });
      if (typeof context?.getSequence !== "function" || typeof context.dispose !== "function") {
        throw new Error("the llama.cpp binding returned an unexpected context shape");
      }
      const durationMs = Math.round(performance.now() - startedAt);
      const rssBytes = process.memoryUsage.rss();
      logger.info(`Loaded ${this.#options.title} model`, {
        modelName,
        durationMs,
        rss: rssBytes,
        ...details,
      });
      return { modelPath, model, context, loadDurationMs: durationMs, rssBytes };
    } catch (error) {
      // With whatever was loaded until then: after a failure, a thread must not end with its engine open.
      await this.#engine.close();
      throw this.#createLoadError(messageOf(error), error);
    }
  }

  async #runWork<Result>(
    model: LoadedChatModel,
    signal: AbortSignal,
    logger: NamedLogger,
    work: (model: LoadedChatModel) => Promise<Result>,
  ): Promise<Result> {
    try {
      signal.throwIfAborted();
      return await work(model);
    } catch (error) {
      // Nobody knows in what state the engine left it.
      if (signal.aborted) {
        if (this.#loaded === model) this.#forgetAll();
        await this.#disposeModel(model, logger);
      }
      throw error;
    }
  }

  /** Answers what could not be released. */
  async #disposeModel(
    { modelPath, model, context }: LoadedChatModel,
    logger: NamedLogger,
  ): Promise<string[]> {
    const errors: string[] = [];
    for (const part of [context, model]) {
      try {
        await part.dispose();
      } catch (error) {
        errors.push(messageOf(error));
      }
    }
    if (errors.length > 0) {
      const modelName = basename(modelPath);
      logger.warn(`Failed to fully dispose ${this.#options.title} context`, { modelName, errors });
    }
    return errors;
  }

  #forgetAll(): void {
    this.#loaded = undefined;
    this.#load = undefined;
    this.#lastFailure = undefined;
  }

  #track<Result>(work: Promise<Result>): Promise<Result> {
    const forget = () => void this.#engineWork.delete(end);
    const end: Promise<void> = work.then(forget, forget);
    this.#engineWork.add(end);
    return work;
  }

  async #untilEngineIsIdle(): Promise<void> {
    while (this.#engineWork.size > 0) await Promise.all(this.#engineWork);
  }

  #createLoadError(reason: string, cause?: unknown): Error {
    return new Error(`${this.#options.errorPrefix}_LOAD_ERROR: ${reason}`, { cause });
  }
}

/** Differs once a download was repeated or finished. */
async function readEdition(path: string): Promise<string> {
  const { size, mtimeMs } = await stat(path).catch(() => ({ size: 0, mtimeMs: 0 }));
  return `${size} ${mtimeMs}`;
}
