/*
 * Judges a failure for display: how severe it is, whether it counts as retryable and which title
 * it gets. Each judgement first takes what the error states about itself, then known codes where
 * there are any, and only then a default or the words of its message. The functions share the
 * tables of codes but keep no state between calls.
 */
import { ErrorCategory, ErrorSeverity } from "../../../../../shared/agent/error-notification.ts";
import { textOf } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { isFatalError, readFailure } from "./failure.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.errors.notification");

const SEVERITIES: ReadonlySet<unknown> = new Set(Object.values(ErrorSeverity));
/**
 * Compared exactly, in capitals, unlike the words of a message.
 */
const FATAL_CODES: ReadonlySet<unknown> = new Set([
  "AGENT_GET_MODEL_MISSING_MODEL_INSTANCE",
  "DB_CONNECTION_FAILED",
  "FILESYSTEM_PERMISSION_DENIED",
  "CONFIGURATION_INVALID",
]);
const RETRYABLE_CODES: ReadonlySet<unknown> = new Set([
  "NETWORK_TIMEOUT",
  "RATE_LIMIT_EXCEEDED",
  "SERVICE_UNAVAILABLE",
  "ECONNRESET",
  "ETIMEDOUT",
  "ENOTFOUND",
]);

/**
 * Typed over every ErrorCategory, so a new category without a title doesn't compile.
 */
const TITLES: Readonly<Record<ErrorCategory, string>> = {
  [ErrorCategory.NETWORK]: "Network Error",
  [ErrorCategory.FILESYSTEM]: "File System Error",
  [ErrorCategory.DATABASE]: "Database Error",
  [ErrorCategory.AUTH]: "Authentication Error",
  [ErrorCategory.PROVIDER]: "LLM Provider Error",
  [ErrorCategory.VALIDATION]: "Validation Error",
  [ErrorCategory.CONFIGURATION]: "Configuration Error",
  [ErrorCategory.EXECUTION]: "Execution Error",
  [ErrorCategory.AGENT]: "Agent Error",
  [ErrorCategory.UNKNOWN]: "Unexpected Error",
};

/**
 * The order decides: a valid severity of its own wins even over a fatal code, and fatal signs win
 * over the words. DB_CONNECTION_FAILED with the message "timeout" is therefore fatal, not a
 * warning.
 */
export function classifySeverity(thrown: unknown): ErrorSeverity {
  const { severity, code } = readFailure(thrown);
  if (SEVERITIES.has(severity)) return severity as ErrorSeverity;
  if (FATAL_CODES.has(code)) return ErrorSeverity.FATAL;
  if (isFatalError(thrown)) {
    logger.error("Error marked as fatal, returning FATAL severity");
    return ErrorSeverity.FATAL;
  }
  // These words suggest a passing trouble: "Rate limit reached" gives a warning, and a message
  // with none of them gives an error.
  return says(thrown, "timeout", "rate limit", "throttle", "quota exceeded", "retrying")
    ? ErrorSeverity.WARNING
    : ErrorSeverity.ERROR;
}

/** What the user is told about another attempt. Whether there is one is decided by `shouldRetryJob`. */
export function isRetryable(thrown: unknown): boolean {
  const { retryable, code } = readFailure(thrown);
  // False is an answer too, so this tests the type and not the truth of the value.
  if (typeof retryable === "boolean") return retryable;
  return RETRYABLE_CODES.has(code) || says(thrown, "timeout", "rate limit", "unavailable", "try again");
}

export function generateTitle(thrown: unknown, category: ErrorCategory): string {
  // An empty title also falls back to that of the category, hence || and not ??.
  return textOf(readFailure(thrown).title) || TITLES[category];
}

/**
 * Only the message is put in lower case, so hints must be passed in lower case or they never
 * match.
 */
function says(thrown: unknown, ...hints: readonly string[]): boolean {
  const message = textOf(readFailure(thrown).message).toLowerCase();
  return hints.some((hint) => message.includes(hint));
}
