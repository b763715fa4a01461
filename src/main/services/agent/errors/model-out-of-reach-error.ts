import { ErrorCategory } from "../../../../../shared/agent/error-notification.ts";
import { readFailure } from "./failure.ts";
import { type CalledModel, explainModelOutOfReach, isOfModelServer } from "./model-call-error.ts";

/** The chosen model can't be asked, and nobody else answers in its place. */
export class ModelOutOfReachError extends Error {
  override readonly name = "ModelOutOfReachError";
  readonly code = "MODEL_OUT_OF_REACH";
  readonly category = ErrorCategory.PROVIDER;
  readonly retryable = false;
  readonly title = "Model Not Available";
  readonly userMessage: string;
  readonly providerId: string;

  constructor(model: CalledModel) {
    const message = explainModelOutOfReach(model);
    super(message);
    this.userMessage = message;
    this.providerId = model.providerId;
  }

  /** Errors lose their class on the way to whoever waits for an answer. A server can also end during one. */
  static is(thrown: unknown): boolean {
    const { code, providerId } = readFailure(thrown);
    const isServerGone = code === "MODEL_NETWORK_UNREACHABLE" && isOfModelServer(providerId);
    return code === "MODEL_OUT_OF_REACH" || isServerGone;
  }
}
