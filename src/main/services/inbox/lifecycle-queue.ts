import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.manager");

/** Does one task after the other. One that fails doesn't keep the others waiting. */
export class LifecycleQueue {
  #tail: Promise<unknown> = Promise.resolve();

  enqueue(task: () => Promise<void>): void {
    this.runExclusive(task).catch((error) => logger.error("Inbox manager: lifecycle task failed", { error }));
  }

  runExclusive<Result>(task: () => Promise<Result>): Promise<Result> {
    const outcome = this.#tail.then(task);
    this.#tail = outcome.catch(() => {});
    return outcome;
  }

  async settle(): Promise<void> {
    await this.#tail;
  }
}
