/*
 * Starts each task after its own delay, on its own timer. A timer is remembered until it fires, so
 * cleanup can cancel what hasn't started; work already under way goes on.
 */
import type { NamedLogger } from "../../core/logging/named-logger.ts";

export interface BackgroundTask {
  readonly name: string;
  readonly delayMs: number;
  run(): void | Promise<void>;
}

/** Starts what can wait until the start is over. */
export class BackgroundTaskScheduler {
  readonly #logger: NamedLogger;
  readonly #timers = new Set<NodeJS.Timeout>();

  constructor(logger: NamedLogger) {
    this.#logger = logger;
  }

  schedule(tasks: readonly BackgroundTask[]): void {
    for (const task of tasks) {
      const timer = setTimeout(() => {
        this.#timers.delete(timer);
        void this.#start(task);
      }, task.delayMs);
      this.#timers.add(timer);
    }
  }

  cleanup(): void {
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers.clear();
  }

  async #start(task: BackgroundTask): Promise<void> {
    try {
      // Called within the try, so that a task that throws at once is logged as failed just like
      // one that rejects, and isn't logged as started.
      const work = task.run();
      this.#logger.info("Background task started", { task: task.name });
      await work;
    } catch (error) {
      this.#logger.error("Background task failed", { task: task.name, error });
    }
  }
}
