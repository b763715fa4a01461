import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { FileSystemError } from "../paths/file-system-errors.ts";

interface WaitingOperation {
  readonly start: () => void;
  readonly cancel: (reason: Error) => void;
}

/** Runs file operations in the order in which they come, a bounded number of them at once. */
export class OperationQueue {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.api.filesystem.operation-queue");
  readonly #maxConcurrent: number;
  readonly #waiting = new Set<WaitingOperation>();
  #active = 0;
  #idleListeners: (() => void)[] = [];

  constructor(maxConcurrent = 50) {
    this.#maxConcurrent = maxConcurrent;
    this.#logger.debug("OperationQueue created", { maxConcurrent });
  }

  async execute<Result>(operation: () => Promise<Result>): Promise<Result> {
    if (this.isAtCapacity()) {
      await new Promise<void>((start, cancel) => this.#waiting.add({ start, cancel }));
    } else {
      this.#active += 1;
    }
    try {
      return await operation();
    } finally {
      this.#passOn();
    }
  }

  getActiveCount(): number {
    return this.#active;
  }

  getQueuedCount(): number {
    return this.#waiting.size;
  }

  isAtCapacity(): boolean {
    return this.#active >= this.#maxConcurrent;
  }

  /** Whoever waits is told that the operation was cancelled. Running operations go on. */
  clear(): void {
    const dropped = [...this.#waiting];
    this.#waiting.clear();
    for (const { cancel } of dropped) {
      cancel(new FileSystemError("The file operation was cancelled before it started", "CANCELLED"));
    }
    this.#logger.warn("OperationQueue cleared", { cleared: dropped.length });
  }

  async onIdle(): Promise<void> {
    if (this.#active > 0) await new Promise<void>((done) => this.#idleListeners.push(done));
  }

  getStats() {
    return {
      active: this.#active,
      queued: this.#waiting.size,
      maxConcurrent: this.#maxConcurrent,
      utilizationPercent: (this.#active / this.#maxConcurrent) * 100,
    };
  }

  // The place of an operation that has ended goes straight to the next, so that no newcomer overtakes it.
  #passOn(): void {
    const [next] = this.#waiting;
    if (next) {
      this.#waiting.delete(next);
      next.start();
      return;
    }
    this.#active -= 1;
    if (this.#active > 0) return;
    for (const done of this.#idleListeners) done();
    this.#idleListeners = [];
  }
}
