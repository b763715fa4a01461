export interface RetryStrategy {
  /** The wait before a retry, the first of which has the number 1. */
  getDelay(attempt: number): number;
}

export function exponentialStrategy(baseDelayMs: number, factor = 2): RetryStrategy {
  return { getDelay: (attempt) => baseDelayMs * factor ** (attempt - 1) };
}

export function linearStrategy(baseDelayMs: number): RetryStrategy {
  return { getDelay: (attempt) => baseDelayMs * attempt };
}

export function constantStrategy(delayMs: number): RetryStrategy {
  return { getDelay: () => delayMs };
}
