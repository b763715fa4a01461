/*
 * Marks a cancelled request with one fixed message; an abort error passed in leaves no trace.
 */
import { ServiceError } from "./service-error.ts";

export class CancellationError extends ServiceError {
  readonly code = "CANCELLED";
  readonly isRetryable = false;

  constructor() {
    super("Request was cancelled");
  }

  static fromAbortError(_error: unknown): CancellationError {
    return new CancellationError();
  }
}
