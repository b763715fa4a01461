/*
 * Lends a thread's single embedding model to the tasks that run in it. withModel goes round a loop
 * until the wanted file is the loaded one: it waits for a load under way, waits for the users of
 * another model, or starts the load itself. A load checks the file, disposes the previous model,
 * and then goes through engine, model and embedding context under one time limit. Failures are
 * remembered by file, and loads that outlast the limit are tracked until they have been cleaned
 * up.
 */
import { realpath } from "node:fs/promises";
import { basename } from "node:path";
import type { Llama } from "node-llama-cpp";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { withinTime } from "../../../core/workers/within-time.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { findModelFileFault } from "../../local-models/gguf/find-model-file-fault.ts";
import { closeLlamaEngine, type LocalGpuLayers, openLlamaEngine } from "../../local-models/llama-engine.ts";
import { validateGgufPath } from "../../local-models/validate-gguf-path.ts";
import type { LocalEmbedDisposeResult } from "../local-embed-task.ts";
import { LocalEmbedModelContext } from "./local-embed-model.ts";

/**
 * Covers the file check, the release of the previous model and the engine start as well, but not
 * the wait for other tasks.
 */
const LOAD_TIMEOUT_MS = 120_000;
/**
 * A stack begins with the error's name and message, so a one-line message leaves room for four
 * frames.
 */
const STACK_LINES = 5;
/**
 * #load recognises a fault of the file by this prefix, so the message has to begin with it.
 */
const INVALID_MODEL = "LOCAL_LLAMA_INVALID_MODEL";

/**
 * Each load calls open, also when the engine is already running, and a failed load calls close.
 * Both have to bear being repeated.
 */
interface LlamaEngine {
  open(): Promise<Pick<Llama, "loadModel">>;
  close(): Promise<void>;
}

/** Keeps a thread's model loaded between its tasks: one at a time, which tasks for the same file share. */
export class LocalEmbedModels {
  readonly #engine: LlamaEngine;
  #loaded: LocalEmbedModelContext | undefined;
  #inflightLoad: Promise<LocalEmbedModelContext> | undefined;
  /** A model that failed is not tried again until another one was, as each attempt can take minutes. */
  #lastFailure: { readonly file: string; readonly error: unknown } | undefined;
  /** Loads that nobody waits for any more. */
  readonly #lateLoads = new Set<Promise<void>>();
  /**
   * Made by the first task that waits and shared by those that follow.
   */
  #lastUserGone: PromiseWithResolvers<void> | undefined;

  constructor(engine: LlamaEngine = { open: openLlamaEngine, close: closeLlamaEngine }) {
    this.#engine = engine;
  }

  get loaded(): LocalEmbedModelContext | undefined {
    return this.#loaded;
  }

  /** The model stays in memory until the work is done, whatever other tasks want. */
  async withModel<Result>(
    path: string,
    gpuLayers: LocalGpuLayers | undefined,
    logger: NamedLogger,
    work: (model: LocalEmbedModelContext) => Promise<Result>,
  ): Promise<Result> {
    const model = await this.#getOrLoadEmbedModel(path, gpuLayers, logger);
    try {
      return await work(model);
    } finally {
      // Also after work that failed, or tasks waiting for another model would wait forever.
      model.users -= 1;
      if (model.users === 0) {
        // Every waiting task wakes and looks again: the first starts its load, the others find it
        // under way.
        this.#lastUserGone?.resolve();
        this.#lastUserGone = undefined;
      }
    }
  }

  /**
   * Forgets the remembered failure too, so a file that failed may be tried again. It neither looks
   * at `users` nor waits for a load that is still within its time, so it belongs after the last
   * task.
   */
  async dispose(logger: NamedLogger): Promise<LocalEmbedDisposeResult> {
    const model = this.#loaded;
    this.#loaded = undefined;
    this.#inflightLoad = undefined;
    this.#lastFailure = undefined;
    // The thread may end after this, which it must not in the middle of a load.
    await Promise.all(this.#lateLoads);
    if (!model) return { kind: "dispose", hadCachedContext: false, disposed: true };
    const errors = Object.values(await model.dispose());
    const disposed = errors.length === 0;
    logger.info("Disposed local embed GGUF context", { modelName: model.modelName, success: disposed });
    return { kind: "dispose", hadCachedContext: true, disposed, ...(!disposed && { errors }) };
  }

  /** Counts the caller among the model's users. */
  async #getOrLoadEmbedModel(
    path: string,
    gpuLayers: LocalGpuLayers | undefined,
    logger: NamedLogger,
  ): Promise<LocalEmbedModelContext> {
    // Links to one file thus share one model. A path that can't be resolved is kept as it is, and
    // the file check reports the fault.
    const file = await realpath(path).catch(() => path);
    // Things may have changed during each wait, so everything is looked at anew. Nothing is
    // awaited between these checks and the moment #load sets #inflightLoad, so two tasks can't
    // both start a load.
    for (;;) {
      const loaded = this.#loaded;
      if (loaded?.modelPath === file) {
        loaded.users += 1;
        return loaded;
      }
      // Tasks that waited for a load of the same file end here when it failed, without a load of
      // their own.
      if (this.#lastFailure?.file === file) throw this.#lastFailure.error;
      // The failure is thrown to the task that started the load; the others only need to know that
      // it is over.
      if (this.#inflightLoad) await this.#inflightLoad.catch(() => {});
      else if (loaded && loaded.users > 0) await this.#untilUnused();
      else await this.#load(file, gpuLayers, logger);
    }
  }

  async #load(file: string, gpuLayers: LocalGpuLayers | undefined, logger: NamedLogger): Promise<void> {
    this.#lastFailure = undefined;
    this.#inflightLoad = this.#loadCtxWithTimeout(file, gpuLayers, logger);
    try {
      this.#loaded = await this.#inflightLoad;
    } catch (error) {
      // A file that is missing or unfinished is looked for again: that takes no time.
      if (!messageOf(error).startsWith(INVALID_MODEL)) this.#lastFailure = { file, error };
      throw error;
    } finally {
      // #load was the first to await this promise, so #loaded and this field are settled before a
      // waiting task looks again.
      this.#inflightLoad = undefined;
    }
  }

  async #loadCtxWithTimeout(
    file: string,
    gpuLayers: LocalGpuLayers | undefined,
    logger: NamedLogger,
  ): Promise<LocalEmbedModelContext> {
    const load = this.#loadEmbedModel(file, gpuLayers, logger);
    const expiry = `LOCAL_LLAMA_LOAD_ERROR: model load exceeded ${LOAD_TIMEOUT_MS}ms timeout`;
    try {
      return await withinTime(LOAD_TIMEOUT_MS, expiry, load);
    } catch (error) {
      // The time limit doesn't stop the load, which may still bring a model into memory that
      // nobody would release.
      this.#disposeWhenLoaded(load, logger);
      throw error;
    }
  }

  #disposeWhenLoaded(load: Promise<LocalEmbedModelContext>, logger: NamedLogger): void {
    const disposeModel = async (model: LocalEmbedModelContext) => {
      await model.dispose();
      logger.warn("Disposed orphaned GGUF after loadCtxWithTimeout reject", {
        event: "orphan-disposed",
        modelPath: model.modelPath,
      });
    };
    // The callback that names `end` runs only after it was assigned and added. A load that failed
    // has no model to dispose.
    const end = load.then(disposeModel, () => {}).finally(() => this.#lateLoads.delete(end));
    this.#lateLoads.add(end);
  }

  async #loadEmbedModel(
    file: string,
    gpuLayers: LocalGpuLayers = "auto",
    logger: NamedLogger,
  ): Promise<LocalEmbedModelContext> {
    const check = await validateGgufPath(file);
    const modelName = basename(file);
    const fault = check.ok ? await findModelFileFault(check.realpath) : check.error;
    if (!check.ok || fault) throw new Error(`${INVALID_MODEL}: ${fault} (${modelName})`);
    const modelPath = check.realpath;
    // After the check, so a faulty file doesn't cost the loaded model its place, and before the
    // load, so the two needn't fit into memory together.
    await this.#disposePrevious(modelPath, logger);
    const startedAt = performance.now();
    try {
      const engine = await attempt("engine start", () => this.#engine.open());
      const model = await attempt("model load", () => engine.loadModel({ modelPath, gpuLayers }));
      const context = await attempt("embedding context", () =>
        LocalEmbedModelContext.create(modelPath, model),
      );
      logger.info("Loaded GGUF embedding model", {
        event: "model-loaded",
        modelName,
        dimensions: context.dimensions,
        durationMs: Math.round(performance.now() - startedAt),
        rss: process.memoryUsage.rss(),
      });
      return context;
    } catch (error) {
      // With whatever was loaded until then.
      await this.#engine.close();
      throw error;
    }
  }

  async #disposePrevious(newPath: string, logger: NamedLogger): Promise<void> {
    const previous = this.#loaded;
    if (!previous) return;
    // Cleared before the release is awaited, so that no task is given a model that is going away.
    this.#loaded = undefined;
    const { modelName: previousName, modelPath: previousPath } = previous;
    logger.info("Disposing previously-loaded model before loading new path", {
      previousName,
      newName: basename(newPath),
    });
    logger.debug("Disposing model (full paths)", { previousPath, newPath });
    const failures = await previous.dispose();
    if (failures.context) {
      logger.warn("Failed to dispose embedding context cleanly", { error: failures.context });
    }
    if (failures.model) logger.warn("Failed to dispose model cleanly", { error: failures.model });
  }

  #untilUnused(): Promise<void> {
    this.#lastUserGone ??= Promise.withResolvers();
    return this.#lastUserGone.promise;
  }
}

/**
 * Puts the name of the step before an error. One that already has a LOCAL_LLAMA_ code, such as
 * that for invalid dimensions, passes unchanged and isn't wrapped twice.
 */
async function attempt<Result>(step: string, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (cause) {
    if (messageOf(cause).startsWith("LOCAL_LLAMA_")) throw cause;
    // Something other than an Error may have been thrown; without a stack the message ends after
    // its text.
    const stack = (cause as Error | undefined)?.stack?.split("\n").slice(0, STACK_LINES).join(" | ");
    const message = `LOCAL_LLAMA_LOAD_ERROR: ${step} failed: ${messageOf(cause)}${stack ? ` :: ${stack}` : ""}`;
    throw new Error(message, { cause });
  }
}
