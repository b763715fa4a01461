/** A run that was interrupted isn't repeated. */
export class InterruptedRunError extends Error {
  override readonly name = "InterruptedRunError";
  readonly code = "RUN_INTERRUPTED";
  readonly title = "The answer was interrupted";
  readonly retryable = false;
  readonly userMessage: string;

  constructor(userMessage: string) {
    super(userMessage);
    this.userMessage = userMessage;
  }
}
