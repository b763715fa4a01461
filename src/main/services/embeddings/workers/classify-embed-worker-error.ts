/*
 * Turns whatever embedding throws into service errors, and those into plain data. Serializing
 * doesn't look at HTTP details, so a failure has to be classified first if its rate limit or
 * rejected key is to be told apart.
 */
import { AuthenticationError } from "../../../core/errors/authentication-error.ts";
import { isHttpError } from "../../../core/errors/http-error.ts";
import { NetworkError } from "../../../core/errors/network-error.ts";
import { RateLimitError } from "../../../core/errors/rate-limit-error.ts";
import type { SerializedServiceError } from "../../../core/errors/recovery/rehydrate-service-error.ts";
import { isServiceError, type ServiceError } from "../../../core/errors/service-error.ts";
import { messageOf } from "../../../libs/message-of.ts";

/** The failure as the main part tells failures apart. */
export function classifyEmbedWorkerError(failure: unknown, provider: string): ServiceError {
  // Checked before the service error case, so that the waiting time in retryAfterMs and the
  // provider's name are carried along.
  if (isHttpError(failure) && failure.isRateLimited) {
    return new RateLimitError(failure.message, failure.retryAfterMs, provider);
  }
  if (isHttpError(failure) && failure.isAuthError) return new AuthenticationError(failure.message, "invalid");
  // Anything unknown, even a thrown string, becomes a network error with its message.
  return isServiceError(failure) ? failure : new NetworkError(messageOf(failure));
}

/** Plain data, from which the main part makes the error again. */
export function serializeEmbedWorkerError(failure: unknown): SerializedServiceError {
  const error = isServiceError(failure) ? failure : new NetworkError(messageOf(failure));
  return error.toJSON();
}
