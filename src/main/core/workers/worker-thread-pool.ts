import { LONGEST_TIMER_MS } from "../../libs/wait.ts";
import { AsyncSemaphore } from "./async-semaphore.ts";
import { ThreadPool } from "./thread-pool.ts";
import type { WorkerPoolPayload } from "./worker-payload.ts";
import type { WorkerPoolConfig } from "./worker-pool-config.ts";

const DEFAULT_IDLE_TIMEOUT_MS = 30_000;
const DEFAULT_MAX_QUEUE = 100;

/** Tells a worker script that what it posts to its parent is heard, so that it need not keep its log. */
export interface WorkerThreadData {
  readonly hearsLogRecords: true;
}

const THREAD_DATA: WorkerThreadData = { hearsLogRecords: true };

/** The threads of one pool type, all running the same script. */
export class WorkerThreadPool {
  readonly #threads: ThreadPool;
  readonly #freeThreads: AsyncSemaphore;

  constructor(script: string, config: WorkerPoolConfig, onMessage: (message: unknown) => void) {
    const { maxThreads, minThreads = 0, tasksPerThread = 1, resourceLimits } = config;
    this.#freeThreads = new AsyncSemaphore(maxThreads * tasksPerThread);
    this.#threads = new ThreadPool({
      filename: script,
      maxThreads,
      minThreads,
      concurrentTasksPerWorker: tasksPerThread,
      // Otherwise a thread sleeps until its next task.
      ...(config.worksBetweenTasks && { atomics: "disabled" as const }),
      idleTimeout: config.idleTimeout ?? DEFAULT_IDLE_TIMEOUT_MS,
      maxQueue: config.maxQueue ?? DEFAULT_MAX_QUEUE,
      ...(resourceLimits && { resourceLimits }),
      workerData: THREAD_DATA,
      closeTimeout: LONGEST_TIMER_MS,
    });
    this.#threads.on("message", onMessage);
  }

  /** Tasks for which there is no thread yet. */
  get waitingCount(): number {
    return this.#freeThreads.waitingCount();
  }

  acquireThread(): Promise<void> {
    return this.#freeThreads.acquire();
  }

  releaseThread(): void {
    this.#freeThreads.release();
  }

  /** An aborted signal ends the thread, whatever it is doing. */
  run(payload: WorkerPoolPayload, signal?: AbortSignal): Promise<unknown> {
    return this.#threads.run(payload, signal && { signal });
  }

  /** Lets tasks that are running finish. */
  async close(): Promise<void> {
    await this.#threads.close();
  }

  async destroy(): Promise<void> {
    await this.#threads.destroy();
  }
}
