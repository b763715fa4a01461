/*
 * Offers the limiter interface without any limit or memory, so callers need no special case for
 * services that are not paced.
 */
import type { RateLimiter, RateLimiterState } from "./rate-limiter.ts";

/** Admits everything. */
export class NoopRateLimiter implements RateLimiter {
  async acquire(): Promise<void> {}

  tryAcquire(): boolean {
    return true;
  }

  getWaitTime(): number {
    return 0;
  }

  getState(): RateLimiterState {
    return {
      availableTokens: Number.POSITIVE_INFINITY,
      requestsInWindow: 0,
      windowResetsAt: new Date(),
      msUntilNextToken: 0,
    };
  }
}
