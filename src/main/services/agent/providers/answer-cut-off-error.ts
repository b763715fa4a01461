import { ErrorCategory } from "../../../../../shared/agent/error-notification.ts";

/** The model's words so far read like an answer, and are none. */
export class AnswerCutOffError extends Error {
  override readonly name = "AnswerCutOffError";
  readonly code = "MODEL_ANSWER_CUT_OFF";
  readonly category = ErrorCategory.PROVIDER;
  readonly retryable = true;
  readonly title = "Answer Cut Off";
  readonly userMessage: string;

  constructor() {
    const message = "The answer broke off before its end. Send the request again.";
    super(message);
    this.userMessage = message;
  }
}
