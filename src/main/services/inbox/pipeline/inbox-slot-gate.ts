/** Lets a limited number of operations run at once, in the order in which they asked. */
export class InboxSlotGate {
  readonly limit: number;
  readonly #waiters = new Set<() => void>();
  #available: number;

  constructor(limit: number) {
    this.limit = Math.max(1, limit);
    this.#available = this.limit;
  }

  get availableSlots(): number {
    return this.#available;
  }

  /** Rejects as soon as the signal is aborted. */
  async acquire(signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted();
    if (this.#available > 0) {
      this.#available -= 1;
      return;
    }
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const stop = () => {
      if (this.#waiters.delete(resolve)) reject(signal?.reason);
    };
    this.#waiters.add(resolve);
    signal?.addEventListener("abort", stop, { once: true });
    await promise.finally(() => signal?.removeEventListener("abort", stop));
  }

  release(): void {
    const [next] = this.#waiters;
    if (!next) {
      this.#available += 1;
      return;
    }
    this.#waiters.delete(next);
    next();
  }

  async run<Result>(operation: () => Promise<Result>): Promise<Result> {
    await this.acquire();
    try {
      return await operation();
    } finally {
      this.release();
    }
  }
}
