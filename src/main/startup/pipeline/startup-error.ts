/*
 * Gives the failure of a start-up step one shape, which says whose it is, how grave it is and what
 * to show. The constructor fills in what the details leave out, except for the technical details
 * and the cause.
 */
import type { ErrorSeverity } from "./error-severity.ts";

export interface StartupErrorDetails {
  readonly stepId: string;
  readonly severity: ErrorSeverity;
  readonly canRetry?: boolean;
  readonly maxRetries?: number;
  readonly userMessage?: string;
  readonly technicalDetails?: Readonly<Record<string, unknown>>;
  readonly cause?: unknown;
}

/** The failure of a start-up step: technical for the log, `userMessage` for the person who waits. */
export class StartupError extends Error {
  /**
   * Typed as a plain string so that a subclass can put its own name here.
   */
  override readonly name: string = "StartupError";
  readonly stepId: string;
  readonly severity: ErrorSeverity;
  readonly canRetry: boolean;
  readonly maxRetries: number;
  readonly userMessage: string;
  readonly technicalDetails: Readonly<Record<string, unknown>> | undefined;

  constructor(message: string, details: StartupErrorDetails) {
    super(message, { cause: details.cause });
    this.stepId = details.stepId;
    this.severity = details.severity;
    // Describes the failure only; the runner's retries follow the step's config.
    this.canRetry = details.canRetry ?? false;
    this.maxRetries = details.maxRetries ?? 0;
    this.userMessage = details.userMessage ?? "An error occurred during startup.";
    this.technicalDetails = details.technicalDetails;
  }
}
