export interface RateLimiterState {
  /** May be fractional, or infinite. */
  readonly availableTokens: number;
  readonly requestsInWindow: number;
  readonly windowResetsAt: Date;
  readonly msUntilNextToken: number;
}

/** Paces the requests to one service. */
export interface RateLimiter {
  /** Returns once a slot is taken. */
  acquire(): Promise<void>;
  tryAcquire(): boolean;
  /** Milliseconds until a slot is free. */
  getWaitTime(): number;
  getState(): RateLimiterState;
}
