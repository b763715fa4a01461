/*
 * Sorts an error into a category with a severity and says whether a retry makes sense. The class
 * of the error decides first; an HttpError is then sorted by its status and, for a 429, by what it
 * says. The result is worked out from the error alone, and nothing is kept between calls.
 */
import { AuthenticationError } from "../authentication-error.ts";
import { CancellationError } from "../cancellation-error.ts";
import { HttpError } from "../http-error.ts";
import { NetworkError } from "../network-error.ts";
import { RateLimitError } from "../rate-limit-error.ts";
import { TimeoutError } from "../timeout-error.ts";
import type { RecoveryContext } from "./recovery-handler.ts";

export interface ErrorClassification {
  readonly isRetryable: boolean;
  readonly severity: "info" | "warning" | "error";
  readonly category:
    | "rate_limit"
    | "auth"
    | "not_found"
    | "input_validation"
    | "server"
    | "network"
    | "timeout"
    | "cancelled"
    | "unknown";
}

export class ErrorClassifier {
  classify(error: unknown, _context?: RecoveryContext): ErrorClassification {
    if (error instanceof RateLimitError) return as("rate_limit", "warning", true);
    if (error instanceof AuthenticationError) {
      // Missing configuration is the milder case, but no authentication failure is retryable.
      return as("auth", error.isConfigurationError ? "warning" : "error", false);
    }
    if (error instanceof HttpError) return classifyHttpError(error);
    if (error instanceof NetworkError) return as("network", "warning", true);
    if (error instanceof TimeoutError) return as("timeout", "warning", true);
    if (error instanceof CancellationError) return as("cancelled", "info", false);
    // Also catches thrown values that are not errors at all; they are not retried.
    return as("unknown", "error", false);
  }
}

function classifyHttpError(error: HttpError): ErrorClassification {
  if (error.isRateLimited) return as("rate_limit", "warning", true);
  if (error.isAuthError) return as("auth", "error", false);
  if (error.status === 404) return as("not_found", "warning", false);
  if (error.status === 400 || error.status === 413) return as("input_validation", "warning", false);
  // Must follow the checks above, whose statuses are client errors too and would lose their own
  // category or severity. A 422 ends here, as does a 429 that says the request is too large.
  if (error.isClientError) return as("input_validation", "error", false);
  return as("server", "error", true);
}

function as(
  category: ErrorClassification["category"],
  severity: ErrorClassification["severity"],
  isRetryable: boolean,
): ErrorClassification {
  return { isRetryable, severity, category };
}
