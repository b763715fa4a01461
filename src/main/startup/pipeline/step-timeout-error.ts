/*
 * Describes an attempt that outran its time as a StartupError, which the runner passes on with its
 * own user message.
 */
import { ErrorSeverity } from "./error-severity.ts";
import { StartupError } from "./startup-error.ts";

export class StepTimeoutError extends StartupError {
  override readonly name = "StepTimeoutError";

  constructor(stepId: string, timeoutMs: number, severity: ErrorSeverity = ErrorSeverity.FATAL) {
    // "recoverable" gives true and one retry; the default, "fatal", gives false and 0.
    const canRetry = severity === ErrorSeverity.RECOVERABLE;
    super(`Step "${stepId}" timed out after ${timeoutMs}ms`, {
      stepId,
      severity,
      canRetry,
      maxRetries: canRetry ? 1 : 0,
      userMessage: `Startup is taking longer than expected. The "${stepId}" step timed out.`,
      technicalDetails: { timeoutMs },
    });
  }
}
