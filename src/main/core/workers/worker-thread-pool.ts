import { Piscina } from "piscina";
import { LONGEST_TIMER_MS } from "../../libs/wait.ts";
import { AsyncSemaphore } from "./async-semaphore.ts";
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
  readonly #script: string;
  readonly #threads: Piscina;
  readonly #freeThreads: AsyncSemaphore;

  constructor(
    script: string,
    config: WorkerPoolConfig,
    events: { onMessage(message: unknown): void; onIdleThreadError(error: unknown): void },
  ) {
    const { maxThreads, minThreads = 0, tasksPerThread = 1, resourceLimits } = config;
    this.#script = script;
    this.#freeThreads = new AsyncSemaphore(maxThreads * tasksPerThread);
    this.#threads = new Piscina({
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
    this.#threads.on("message", events.onMessage);
    this.#threads.on("error", events.onIdleThreadError);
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
    // Named with each task, a script that can't be loaded fails its tasks; named once, it would leave them waiting.
    return this.#threads.run(payload, { filename: this.#script, ...(signal && { signal }) });
  }

  /** Lets tasks that are running finish. */
  async close(): Promise<void> {
    await this.#threads.close();
  }

  async destroy(): Promise<void> {
    await this.#threads.destroy();
  }
}
