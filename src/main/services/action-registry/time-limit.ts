import { TimeoutError } from "../../core/errors/timeout-error.ts";

// Timers can't run longer.
const MAX_TIMER_MS = 2 ** 31 - 1;

/** The time that an execution may take. Its clock can stand still. */
export class TimeLimit {
  readonly #limitMs: number;
  readonly #expiry = Promise.withResolvers<never>();
  readonly #controller = new AbortController();
  #remainingMs: number;
  #runningSince = 0;
  #timer: NodeJS.Timeout | undefined;
  #pauses = 0;

  constructor(limitMs: number) {
    this.#limitMs = limitMs;
    this.#remainingMs = limitMs;
    this.#run();
  }

  /** Aborts when the time is over. */
  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  /** Waits for the work until the time is over. What comes later is ignored. */
  bound<Result>(work: Promise<Result>): Promise<Result> {
    return Promise.race([work, this.#expiry.promise]);
  }

  pause(): void {
    this.#pauses += 1;
    if (this.#pauses > 1) return;
    clearTimeout(this.#timer);
    this.#remainingMs -= performance.now() - this.#runningSince;
  }

  resume(): void {
    this.#pauses -= 1;
    if (this.#pauses === 0) this.#run();
  }

  /** The work has ended. */
  stop(): void {
    this.pause();
  }

  #run(): void {
    this.#runningSince = performance.now();
    this.#timer = setTimeout(() => this.#expire(), Math.min(Math.max(this.#remainingMs, 0), MAX_TIMER_MS));
  }

  #expire(): void {
    const error = new TimeoutError(this.#limitMs);
    this.#expiry.reject(error);
    this.#controller.abort(error);
  }
}
