import { EventEmitter } from "node:events";
import type { MessagePort } from "node:worker_threads";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../../core/workers/thread-pool.ts";
import { followWriter } from "../../../database/long-writes.ts";
import type {
  ImportWorkerFailure,
  ImportWorkerResult,
  ImportWorkerSuccess,
} from "../pipeline/import-worker-result.ts";
import type { ImportWorkerTask } from "../pipeline/import-worker-task.ts";
import { routeWorkerLogs } from "./route-worker-logs.ts";
import { WorkerConversation } from "./worker-conversation.ts";
import { normalizeWorkerError, type WorkerExecutionError } from "./worker-execution-error.ts";

export type ImportExecution = Pick<ImportWorkerTask, "executionContext"> &
  Omit<ImportWorkerTask["data"], "pluginName"> & {
    /** Called when the worker wants to write to the vault. Answers it on the port. */
    readonly onGateRequest?: (port: MessagePort) => void | Promise<void>;
  };

export interface WorkerProgress {
  readonly importId: string;
  readonly stage: string;
  readonly percent: number;
  readonly message: string;
  readonly blocksProcessed?: number;
  readonly totalBlocks?: number;
}

export interface WorkerFailure {
  readonly importId: string;
  readonly error: WorkerExecutionError;
  readonly lastStage: string | undefined;
  readonly failureCategory: string | undefined;
}

interface ExecutorEvents {
  progress: [WorkerProgress];
  error: [WorkerFailure];
}

const WORKER = locateWorkerScript("import-worker.ts");
const DEFAULT_MAX_THREADS = 3;
const IDLE_TIMEOUT_MS = 60_000;
const MAX_QUEUED_TASKS = 100;
/** A large source needs several times its size while it is parsed. */
const MEMORY_LIMITS = { maxOldGenerationSizeMb: 2048, maxYoungGenerationSizeMb: 512 };

/** Runs imports in threads of their own, apart from those of the other work. */
export class ImportWorkerExecutor extends EventEmitter<ExecutorEvents> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.worker-executor");
  readonly #maxThreads: number;
  readonly #workerPath: string;
  readonly #activeImports = new Map<string, AbortController>();
  readonly #runs = new Set<Promise<unknown>>();
  #pool: ThreadPool<ImportWorkerTask, ImportWorkerResult> | undefined;

  constructor(maxThreads = DEFAULT_MAX_THREADS, workerPath = WORKER) {
    super();
    this.#maxThreads = maxThreads;
    this.#workerPath = workerPath;
  }

  /** Rejects with a `WorkerExecutionError`. Settles only once no thread works on the import any more. */
  async execute(execution: ImportExecution): Promise<ImportWorkerSuccess> {
    const { importId, importInput, executionContext, onGateRequest } = execution;
    const cancellation = new AbortController();
    this.#activeImports.set(importId, cancellation);
    const conversation = new WorkerConversation({
      importId,
      logger: this.#logger,
      onProgress: ({ type: _, ...progress }) => this.emit("progress", { importId, ...progress }),
      onGateRequest,
      onWriting: followWriter(executionContext.dbPath, { work: "import", source: nameOf(importInput) }),
    });
    const run = this.#run(execution, conversation, cancellation.signal);
    this.#runs.add(run);
    try {
      return await run;
    } catch (thrown) {
      const { lastStage } = conversation;
      const error = normalizeWorkerError(thrown, lastStage);
      this.emit("error", { importId, error, lastStage, failureCategory: error.failureCategory });
      throw error;
    } finally {
      this.#activeImports.delete(importId);
      this.#runs.delete(run);
    }
  }

  /** False when no thread works on the import, which may still wait for its turn. */
  cancel(importId: string): boolean {
    const cancellation = this.#activeImports.get(importId);
    cancellation?.abort();
    return cancellation !== undefined;
  }

  /** Ends all threads and waits until they are gone. The next import starts new ones. */
  async shutdown(): Promise<void> {
    for (const importId of this.#activeImports.keys()) this.cancel(importId);
    await Promise.allSettled(this.#runs);
    const pool = this.#pool;
    this.#pool = undefined;
    await pool?.destroy();
  }

  async #run(
    { executionContext, onGateRequest: _, ...data }: ImportExecution,
    conversation: WorkerConversation,
    signal: AbortSignal,
  ): Promise<ImportWorkerSuccess> {
    const { importId, importInput } = data;
    const { workerPort } = conversation;
    const task: ImportWorkerTask = {
      taskId: importId,
      poolType: "plugin",
      executionContext,
      data: { ...data, pluginName: importInput.datasourceName },
      _progressPort: workerPort,
    };
    try {
      const options = { signal, transferList: [workerPort] };
      const { data: result, _workerLogs } = await this.#getPool().run(task, options);
      routeWorkerLogs(importId, _workerLogs);
      if (!result.success) throw toError(result);
      return result;
    } catch (error) {
      throw signal.aborted ? createCancellationError() : error;
    } finally {
      await conversation.end({ isCancelled: signal.aborted });
    }
  }

  #getPool(): ThreadPool<ImportWorkerTask, ImportWorkerResult> {
    if (this.#pool) return this.#pool;
    this.#pool = new ThreadPool({
      filename: this.#workerPath,
      maxThreads: this.#maxThreads,
      idleTimeout: IDLE_TIMEOUT_MS,
      maxQueue: MAX_QUEUED_TASKS,
      resourceLimits: MEMORY_LIMITS,
    });
    return this.#pool;
  }
}

function nameOf({ metadata, datastoreName }: ImportInput): string {
  return metadata?.resolvedDatastoreName ?? datastoreName;
}

function toError({ error: failure, memoryTelemetry }: ImportWorkerFailure): Error {
  const { message, code, details, stack } = failure;
  const error = Object.assign(new Error(message), {
    code,
    details,
    memoryTelemetry,
    ...(stack && { stack }),
  });
  error.name = code;
  return error;
}

function createCancellationError(): Error {
  const error = new Error("Import cancelled");
  error.name = "AbortError";
  return error;
}
