/** Starts tasks in the order of their arrival, a few at a time. */
export class ActionWorkQueue {
  readonly #concurrency: number;
  readonly #waiting: (() => Promise<void>)[] = [];
  #idle: PromiseWithResolvers<void> | undefined;
  #running = 0;
  #isPumpScheduled = false;
  #isClosed = false;

  constructor(concurrency: number) {
    this.#concurrency = Math.max(Math.trunc(concurrency), 1);
  }

  get isIdle(): boolean {
    return this.#running === 0 && this.#waiting.length === 0;
  }

  /** The task sees to its own failures. */
  add(task: () => Promise<void>): void {
    if (this.#isClosed) return;
    this.#waiting.push(task);
    this.#schedulePump();
  }

  /** Starts nothing any more, and waits for what it has started. */
  close(): Promise<void> {
    this.#isClosed = true;
    this.#waiting.length = 0;
    return this.drain();
  }

  async drain(): Promise<void> {
    this.#pump();
    if (this.isIdle) return;
    this.#idle ??= Promise.withResolvers();
    await this.#idle.promise;
  }

  #schedulePump(): void {
    if (this.#isPumpScheduled) return;
    this.#isPumpScheduled = true;
    setTimeout(() => {
      this.#isPumpScheduled = false;
      this.#pump();
    }, 0);
  }

  #pump(): void {
    while (this.#running < this.#concurrency) {
      const task = this.#waiting.shift();
      if (!task) return;
      this.#running++;
      void task().finally(() => this.#settle());
    }
  }

  #settle(): void {
    this.#running--;
    if (this.#waiting.length > 0) this.#schedulePump();
    if (!this.isIdle) return;
    this.#idle?.resolve();
    this.#idle = undefined;
  }
}
