/*
 * Rebuilds a service error from its JSON record, choosing the class by the record's name so that
 * instanceof checks work again. The cause is not restored, and the new error takes its own time of
 * creation as timestamp.
 */
import { AuthenticationError, type AuthenticationFailureReason } from "../authentication-error.ts";
import { CancellationError } from "../cancellation-error.ts";
import { HttpError } from "../http-error.ts";
import { NetworkError } from "../network-error.ts";
import { RateLimitError } from "../rate-limit-error.ts";
import type { ServiceError } from "../service-error.ts";
import { TimeoutError } from "../timeout-error.ts";

/** The fields of an error's JSON form from which it can be made again. */
export interface SerializedServiceError {
  readonly name: string;
  readonly message?: string;
  readonly status?: number;
  readonly statusText?: string;
  readonly body?: unknown;
  readonly timeoutMs?: number;
  readonly reason?: AuthenticationFailureReason;
  readonly retryAfterMs?: number;
  readonly serviceId?: string;
}

/** Makes a service error again that came as JSON from another thread. */
export function rehydrateServiceError(record: SerializedServiceError): ServiceError {
  const { name, message = "" } = record;
  switch (name) {
    case "HttpError":
      // The message isn't passed on because HttpError writes its own from status and text, such as
      // "HTTP 503: Reason".
      return new HttpError(record.status ?? 0, record.statusText ?? "", record.body);
    case "NetworkError":
      return new NetworkError(message);
    case "TimeoutError":
      return new TimeoutError(record.timeoutMs ?? 0);
    case "AuthenticationError":
      return new AuthenticationError(message, record.reason ?? "unknown");
    case "RateLimitError":
      // A missing retryAfterMs stays undefined, which differs from a wait of 0: no wait is known.
      return new RateLimitError(message, record.retryAfterMs, record.serviceId);
    case "CancellationError":
      return new CancellationError();
    default:
      throw new Error(`Unknown error type: ${name}`);
  }
}
