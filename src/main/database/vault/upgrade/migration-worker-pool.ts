/*
 * Hands migration payloads to a worker thread and passes back what the thread answers. The thread
 * pool is built on first use, by initialize or execute, and kept until shutdown drops it; a later
 * call builds another. While a payload runs, its abort controller sits in a field, through which
 * cancel and shutdown reach it. An unsuccessful answer and a run that breaks off can both raise a
 * notice, but only the second rejects.
 */
import { EventEmitter } from "node:events";
import { getPlatformShell } from "../../../core/platform/platform-shell.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../../core/workers/thread-pool.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { MigrationPipelinePayload, MigrationPipelineResult } from "../migrations/migration-pipeline.ts";

const WORKER_SCRIPT = "vault-migration-worker.ts";
const IDLE_TIMEOUT_MS = 30_000;
const RESOURCE_LIMITS = { maxOldGenerationSizeMb: 1024, maxYoungGenerationSizeMb: 256 };

export interface MigrationWorkerPoolOptions {
  readonly maxThreads?: number;
  readonly workerPath?: string;
}

/**
 * The event isn't called "error", because an EventEmitter throws when nobody listens to an event
 * of that name.
 */
interface MigrationWorkerNotices {
  failed: [notice: { readonly pipelineId: string; readonly error: Error }];
}

/** Migrates vaults on a thread of their own, one pipeline at a time. */
export class MigrationWorkerPool extends EventEmitter<MigrationWorkerNotices> {
  readonly #maxThreads: number;
  readonly #workerPath: string | undefined;
  #threads: ThreadPool<MigrationPipelinePayload, MigrationPipelineResult> | undefined;
  #running: AbortController | undefined;

  constructor({ maxThreads = 1, workerPath }: MigrationWorkerPoolOptions = {}) {
    super();
    this.#maxThreads = maxThreads;
    this.#workerPath = workerPath;
  }

  async initialize(): Promise<void> {
    this.#start();
  }

  /** An unsuccessful migration is an answer; only a pipeline that didn't come to its end fails. */
  async execute(payload: MigrationPipelinePayload): Promise<MigrationPipelineResult> {
    const threads = this.#start();
    const running = new AbortController();
    this.#running = running;
    const { pipelineId } = payload;
    try {
      const result = await threads.run(payload, { signal: running.signal });
      const [firstError] = result.errors;
      // An unsuccessful answer with an empty error list is returned without a notice, as there is
      // no message to pass on.
      if (!result.success && firstError) {
        this.emit("failed", { pipelineId, error: new Error(firstError.message) });
      }
      return result;
    } catch (cause) {
      // The signal is asked first, so a cancelled run gets the same message whatever the thread
      // pool rejected with; that stays as the cause.
      const error = running.signal.aborted
        ? new Error("Migration pipeline cancelled", { cause })
        : cause instanceof Error
          ? cause
          : new Error(messageOf(cause));
      this.emit("failed", { pipelineId, error });
      throw error;
    } finally {
      this.#running = undefined;
    }
  }

  cancel(): boolean {
    this.#running?.abort();
    // Aborting doesn't clear the field at once. execute does so in its finally block, which runs
    // later, so a cancelled task still answers true here.
    return this.#running !== undefined;
  }

  async shutdown(): Promise<void> {
    this.cancel();
    // The field is emptied before the wait, so that an execute arriving meanwhile builds a new
    // pool and doesn't get the one being destroyed.
    const threads = this.#threads;
    this.#threads = undefined;
    await threads?.destroy();
  }

  #start(): ThreadPool<MigrationPipelinePayload, MigrationPipelineResult> {
    this.#threads ??= new ThreadPool({
      filename: this.#workerPath ?? locateWorkerScript(WORKER_SCRIPT, applicationFolder()),
      maxThreads: this.#maxThreads,
      idleTimeout: IDLE_TIMEOUT_MS,
      maxQueue: 1,
      resourceLimits: RESOURCE_LIMITS,
    });
    return this.#threads;
  }
}

/**
 * Called only when no worker path was given. Outside production the working directory stands in
 * for a platform shell that can't answer.
 */
function applicationFolder(): string {
  try {
    return getPlatformShell().application.getAppPath();
  } catch (cause) {
    if (process.env.NODE_ENV !== "production") return process.cwd();
    throw new Error("The migration worker cannot be found: production needs the application's own folder", {
      cause,
    });
  }
}
