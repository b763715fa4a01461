/** Long timers would also count the time in which the computer sleeps. */
const LONGEST_STEP_MS = 1000;

/** Gives a service the same time for each page. */
export class DownloadClock {
  readonly #limitMs: number;
  readonly #expiry = new AbortController();
  #remainingMs = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(limitMs: number) {
    this.#limitMs = limitMs;
    this.restart();
  }

  /** Fires when the time is up. */
  get signal(): AbortSignal {
    return this.#expiry.signal;
  }

  restart(): void {
    this.stop();
    this.#remainingMs = this.#limitMs;
    this.#goOn();
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  #goOn(): void {
    const stepMs = Math.min(this.#remainingMs, LONGEST_STEP_MS);
    this.#timer = setTimeout(() => {
      this.#remainingMs -= stepMs;
      if (this.#remainingMs > 0) this.#goOn();
      else this.#expiry.abort(new DOMException("The service took too long", "TimeoutError"));
    }, stepMs).unref();
  }
}
