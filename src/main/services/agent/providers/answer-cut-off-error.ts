import { ErrorCategory } from "../../../../../shared/agent/error-notification.ts";

/** The model's words so far read like an answer, and are none. */
export class AnswerCutOffError extends Error {
  override readonly name = "AnswerCutOffError";
  readonly code = "MODEL_ANSWER_CUT_OFF";
  readonly category = ErrorCategory.PROVIDER;
  readonly retryable = true;
  readonly title = "Answer Cut Off";
  readonly userMessage = "The answer broke off before its end. Send the request again.";

  constructor() {
    super("The stream of the model's answer ended before the answer did.");
  }
}
