/**
 * Signals a refused call and carries the breaker's whole reset timeout, not the remainder.
 */
export class CircuitOpenError extends Error {
  override readonly name = "CircuitOpenError";
  readonly resetTimeoutMs: number;

  constructor(resetTimeoutMs: number) {
    super(`Circuit breaker is OPEN. Will attempt reset in ${resetTimeoutMs}ms`);
    this.resetTimeoutMs = resetTimeoutMs;
  }
}
