import { QueueingLimiter } from "./queueing-limiter.ts";
import type { RateLimiterState } from "./rate-limiter.ts";

const SMALLEST_REFILL = 0.01;

// Sums of fractions may end a hair below the whole token that they make up.
const WHOLE_TOKEN = 1 - 1e-9;

/** Admits bursts up to its capacity and refills at a steady rate. */
export class TokenBucketLimiter extends QueueingLimiter {
  readonly #capacity: number;
  readonly #tokensPerMs: number;
  #tokens: number;
  #refilledAt = Date.now();

  constructor(capacity: number, tokensPerSecond: number) {
    super();
    this.#capacity = capacity;
    this.#tokensPerMs = tokensPerSecond / 1000;
    this.#tokens = capacity;
  }

  override tryAcquire(): boolean {
    this.#refill();
    if (this.#tokens < WHOLE_TOKEN) return false;
    this.#tokens = Math.max(this.#tokens - 1, 0);
    return true;
  }

  override getWaitTime(): number {
    this.#refill();
    return this.#tokens >= WHOLE_TOKEN ? 0 : (1 - this.#tokens) / this.#tokensPerMs;
  }

  override getState(): RateLimiterState {
    const msUntilNextToken = this.getWaitTime();
    return {
      availableTokens: this.#tokens,
      requestsInWindow: this.#capacity - this.#tokens,
      windowResetsAt: new Date(this.#refilledAt + this.#capacity / this.#tokensPerMs),
      msUntilNextToken,
    };
  }

  // Smaller amounts keep adding up until they are worth counting.
  #refill(): void {
    const now = Date.now();
    const earned = (now - this.#refilledAt) * this.#tokensPerMs;
    if (earned < SMALLEST_REFILL) return;
    this.#tokens = Math.min(this.#tokens + earned, this.#capacity);
    this.#refilledAt = now;
  }
}
