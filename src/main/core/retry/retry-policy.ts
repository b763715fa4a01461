import { setTimeout as wait } from "node:timers/promises";

export interface RetryOptions {
  /** Attempts in all, the first one included. */
  readonly maxAttempts: number;
  /** Delay after the first failed attempt; it doubles with each further one. */
  readonly baseDelayMs: number;
  readonly maxDelayMs: number;
  /** Shortens each delay by up to a half at random, so that rivals don't meet again. */
  readonly useJitter: boolean;
}

export class RetryPolicy {
  static readonly DEFAULTS: RetryOptions = {
    maxAttempts: 3,
    baseDelayMs: 1000,
    maxDelayMs: 10_000,
    useJitter: true,
  };

  readonly #options: RetryOptions;

  constructor(options: Partial<RetryOptions> = {}) {
    this.#options = { ...RetryPolicy.DEFAULTS, ...options };
  }

  getOptions(): RetryOptions {
    return { ...this.#options };
  }

  /** Attempts are counted from zero. Without `shouldRetry` every failure is tried again. */
  async execute<Result>(
    operation: () => Promise<Result>,
    shouldRetry: (error: unknown, attempt: number) => boolean = () => true,
  ): Promise<Result> {
    for (let attempt = 0; ; attempt += 1) {
      try {
        return await operation();
      } catch (error) {
        if (!shouldRetry(error, attempt) || attempt + 1 >= this.#options.maxAttempts) throw error;
      }
      await wait(this.calculateDelay(attempt));
    }
  }

  /** Milliseconds to wait after the failed attempt. */
  calculateDelay(attempt: number): number {
    const { baseDelayMs, maxDelayMs, useJitter } = this.#options;
    const delay = Math.min(baseDelayMs * 2 ** attempt, maxDelayMs);
    return useJitter ? delay * (0.5 + 0.5 * Math.random()) : delay;
  }
}
