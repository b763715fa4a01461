/** Lets a limited number of operations run at once, in the order in which they asked. */
export class InboxSlotGate {
  readonly limit: number;
  readonly #waiters: (() => void)[] = [];
  #available: number;

  constructor(limit: number) {
    this.limit = Math.max(1, limit);
    this.#available = this.limit;
  }

  get availableSlots(): number {
    return this.#available;
  }

  async acquire(): Promise<void> {
    if (this.#available > 0) this.#available -= 1;
    else await new Promise<void>((resolve) => this.#waiters.push(resolve));
  }

  release(): void {
    const next = this.#waiters.shift();
    if (next) next();
    else this.#available += 1;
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
