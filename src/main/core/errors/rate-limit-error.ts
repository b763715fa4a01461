/*
 * Turns an HTTP answer of too many requests into an error that keeps the service's own message,
 * the wait it asked for and the id of the service.
 */
import type { HttpError } from "./http-error.ts";
import { ServiceError, type ServiceErrorJson } from "./service-error.ts";

/** The service asked for fewer requests. */
export class RateLimitError extends ServiceError {
  readonly code = "RATE_LIMIT";
  readonly isRetryable = true;
  readonly retryAfterMs: number | undefined;
  readonly serviceId: string | undefined;

  constructor(message: string, retryAfterMs?: number, serviceId?: string) {
    super(message);
    this.retryAfterMs = retryAfterMs;
    this.serviceId = serviceId;
  }

  static fromHttpError(error: HttpError, serviceId?: string): RateLimitError {
    // A 429 that says the request is too large also throws here, since isRateLimited is false for
    // it.
    if (!error.isRateLimited) throw new Error("Cannot create RateLimitError from non-429 response");
    return new RateLimitError(
      error.getErrorMessage() ?? "Rate limit exceeded",
      error.retryAfterMs,
      serviceId,
    );
  }

  override toJSON(): ServiceErrorJson {
    return { ...super.toJSON(), retryAfterMs: this.retryAfterMs, serviceId: this.serviceId };
  }
}
