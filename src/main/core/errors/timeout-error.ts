/*
 * Describes a call that ran past its time limit, and adds that limit to the JSON form for
 * rebuilding the error.
 */
import { ServiceError, type ServiceErrorJson } from "./service-error.ts";

export class TimeoutError extends ServiceError {
  readonly code = "TIMEOUT";
  readonly isRetryable = true;
  readonly timeoutMs: number;

  constructor(timeoutMs: number) {
    super(`Request timed out after ${timeoutMs}ms`);
    this.timeoutMs = timeoutMs;
  }

  override toJSON(): ServiceErrorJson {
    return { ...super.toJSON(), timeoutMs: this.timeoutMs };
  }
}
