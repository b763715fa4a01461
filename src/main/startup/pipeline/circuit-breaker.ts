/*
 * Wraps calls to an unreliable operation and blocks them for a while after repeated failures.
 * Calls go through execute, which counts failures in a row and opens the circuit at the threshold.
 * No timer is involved: the first call after the timeout finds it expired and becomes the trial
 * that closes or reopens the circuit.
 */
import { CircuitOpenError } from "./circuit-open-error.ts";

export interface CircuitBreakerOptions {
  readonly failureThreshold: number;
  readonly resetTimeoutMs: number;
}

export type CircuitState = "CLOSED" | "OPEN" | "HALF_OPEN";

export interface CircuitBreakerStatus {
  readonly state: CircuitState;
  readonly failures: number;
  readonly lastFailureTime: number | undefined;
  readonly timeUntilReset: number;
  readonly options: CircuitBreakerOptions;
}

/** Stops trying what keeps failing, until it has had time to recover. */
export class CircuitBreaker {
  static readonly DEFAULTS: CircuitBreakerOptions = { failureThreshold: 3, resetTimeoutMs: 30_000 };

  readonly #options: CircuitBreakerOptions;
  #state: CircuitState = "CLOSED";
  #failures = 0;
  #lastFailureTime: number | undefined;

  constructor(options: Partial<CircuitBreakerOptions> = {}) {
    this.#options = { ...CircuitBreaker.DEFAULTS, ...options };
  }

  /** While the circuit is open, the fallback answers; without one the call fails. */
  async execute<Result>(
    operation: () => Promise<Result>,
    fallback?: () => Result | Promise<Result>,
  ): Promise<Result> {
    if (this.#state === "OPEN") {
      if (this.getTimeUntilReset() > 0) {
        if (fallback) return fallback();
        throw new CircuitOpenError(this.#options.resetTimeoutMs);
      }
      this.#state = "HALF_OPEN";
    }
    try {
      const result = await operation();
      // One success wipes the count, so failures add up only when none of the calls between them
      // succeeds.
      this.#failures = 0;
      this.#state = "CLOSED";
      return result;
    } catch (error) {
      // The failure that opens the circuit is already answered by the fallback; earlier ones are
      // thrown.
      if (this.#countFailure() === "OPEN" && fallback) return fallback();
      throw error;
    }
  }

  getState(): CircuitState {
    return this.#state;
  }

  getFailureCount(): number {
    return this.#failures;
  }

  getTimeUntilReset(): number {
    if (this.#state !== "OPEN" || this.#lastFailureTime === undefined) return 0;
    return Math.max(0, this.#lastFailureTime + this.#options.resetTimeoutMs - Date.now());
  }

  reset(): void {
    this.#state = "CLOSED";
    this.#failures = 0;
    this.#lastFailureTime = undefined;
  }

  getStatus(): CircuitBreakerStatus {
    return {
      state: this.#state,
      failures: this.#failures,
      lastFailureTime: this.#lastFailureTime,
      timeUntilReset: this.getTimeUntilReset(),
      options: { ...this.#options },
    };
  }

  /**
   * The count isn't cleared for a trial call. With a threshold of 3, a failed trial makes it 4,
   * which reopens the circuit at once, and the new time starts another full wait.
   */
  #countFailure(): CircuitState {
    this.#failures += 1;
    this.#lastFailureTime = Date.now();
    if (this.#failures >= this.#options.failureThreshold) this.#state = "OPEN";
    return this.#state;
  }
}
