/*
 * Counts the requests admitted in the current window and leaves callers who find it full to the
 * queue of the base class. No timer ends a window; it is checked against the clock whenever a slot
 * or the state is asked for.
 */
import { QueueingLimiter } from "./queueing-limiter.ts";
import type { RateLimiterState } from "./rate-limiter.ts";

/** Admits a number of requests per window; a new window begins with the first request after the last one. */
export class FixedWindowLimiter extends QueueingLimiter {
  readonly #maxRequests: number;
  readonly #windowMs: number;
  #windowStart = Date.now();
  #requests = 0;

  constructor(maxRequests: number, windowMs: number) {
    super();
    this.#maxRequests = maxRequests;
    this.#windowMs = windowMs;
  }

  override tryAcquire(): boolean {
    this.#restartWhenDue();
    if (this.#requests >= this.#maxRequests) return false;
    this.#requests++;
    return true;
  }

  override getWaitTime(): number {
    this.#restartWhenDue();
    if (this.#requests < this.#maxRequests) return 0;
    return Math.max(this.#windowStart + this.#windowMs - Date.now(), 0);
  }

  override getState(): RateLimiterState {
    // Must run before the fields below are read, since it may restart the window and reset the
    // count.
    const msUntilNextToken = this.getWaitTime();
    return {
      availableTokens: this.#maxRequests - this.#requests,
      requestsInWindow: this.#requests,
      windowResetsAt: new Date(this.#windowStart + this.#windowMs),
      msUntilNextToken,
    };
  }

  #restartWhenDue(): void {
    const now = Date.now();
    // The end already belongs to the next window: with a start of 0 and 1000 ms, 999 returns here
    // and 1000 restarts.
    if (now < this.#windowStart + this.#windowMs) return;
    this.#windowStart = now;
    this.#requests = 0;
  }
}
