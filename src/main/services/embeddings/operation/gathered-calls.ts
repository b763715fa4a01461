/** Makes the first call at once, and all that are asked for soon after it as a single one. */
export class GatheredCalls {
  readonly #call: () => void;
  readonly #pauseMs: number;
  #timer: NodeJS.Timeout | undefined;
  #nextAt = 0;

  constructor(call: () => void, pauseMs: number) {
    this.#call = call;
    this.#pauseMs = pauseMs;
  }

  ask(): void {
    this.#timer ??= setTimeout(
      () => {
        this.#timer = undefined;
        this.#nextAt = performance.now() + this.#pauseMs;
        this.#call();
      },
      Math.max(0, this.#nextAt - performance.now()),
    ).unref();
  }

  stop(): void {
    clearTimeout(this.#timer);
  }
}
