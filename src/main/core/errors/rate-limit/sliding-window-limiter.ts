/*
 * Remembers when each admitted request started and counts those still inside the window. Expired
 * times are dropped before counting, and when the window is full the oldest one tells how long the
 * base class has to let its queue wait.
 */
import { QueueingLimiter } from "./queueing-limiter.ts";
import type { RateLimiterState } from "./rate-limiter.ts";

/**
 * Above this a warning is printed, since one start time is held per admitted request; the limiter
 * is created all the same.
 */
const MANY_REQUESTS = 10_000;

/** Admits a number of requests within any stretch of the window's length. */
export class SlidingWindowLimiter extends QueueingLimiter {
  readonly #maxRequests: number;
  readonly #windowMs: number;
  /** When the admitted requests started, oldest first. */
  #starts: number[] = [];

  constructor(maxRequests: number, windowMs: number) {
    super();
    this.#maxRequests = maxRequests;
    this.#windowMs = windowMs;
    if (maxRequests > MANY_REQUESTS) {
      console.warn(
        `SlidingWindowLimiter: High maxRequests (${maxRequests}) may cause memory pressure. ` +
          "Consider using token_bucket strategy for better memory efficiency.",
      );
    }
  }

  override tryAcquire(): boolean {
    this.#dropExpired();
    if (this.#starts.length >= this.#maxRequests) return false;
    this.#starts.push(Date.now());
    return true;
  }

  override getWaitTime(): number {
    this.#dropExpired();
    if (this.#starts.length < this.#maxRequests) return 0;
    return Math.max(this.#windowEnd() - Date.now(), 0);
  }

  override getState(): RateLimiterState {
    const msUntilNextToken = this.getWaitTime();
    return {
      availableTokens: this.#maxRequests - this.#starts.length,
      requestsInWindow: this.#starts.length,
      windowResetsAt: new Date(this.#windowEnd()),
      msUntilNextToken,
    };
  }

  #windowEnd(): number {
    const oldest = this.#starts[0];
    return oldest === undefined ? Date.now() : oldest + this.#windowMs;
  }

  #dropExpired(): void {
    // With a window of 1000 and a start at 0, the expiry is -1 at 999 and the start stays; at 1000
    // it is 0 and the start goes.
    const expiry = Date.now() - this.#windowMs;
    const kept = this.#starts.findIndex((start) => start > expiry);
    // An index of 0 means nothing has expired and the array can stay; -1 means no start is left to
    // keep.
    if (kept !== 0) this.#starts = kept < 0 ? [] : this.#starts.slice(kept);
  }
}
