/** Hands out permits, first come, first served. */
export class AsyncSemaphore {
  /**
   * Holds callers only while no permit is free.
   */
  readonly #waiting: (() => void)[] = [];
  #permits: number;

  constructor(permits: number) {
    // Written as a negation so that NaN is refused too.
    if (!(permits >= 1)) throw new Error("Semaphore permits must be >= 1");
    this.#permits = permits;
  }

  acquire(): Promise<void> {
    if (this.#permits === 0) return new Promise((proceed) => this.#waiting.push(proceed));
    this.#permits -= 1;
    return Promise.resolve();
  }

  release(): void {
    const proceed = this.#waiting.shift();
    // The permit passes straight to the longest waiting caller. The count stays at 0, so a
    // newcomer can't overtake.
    if (proceed) proceed();
    else this.#permits += 1;
  }

  availablePermits(): number {
    return this.#permits;
  }

  waitingCount(): number {
    return this.#waiting.length;
  }
}
