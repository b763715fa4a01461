export type ForkSummarizationRefusal = "missing-estimate" | "hitl-unavailable" | "timed-out" | "rejected";

/** What a summary would cost was not allowed. */
export class ForkSummarizationGateError extends Error {
  override readonly name = "ForkSummarizationGateError";
  readonly code: ForkSummarizationRefusal;
  readonly details: Readonly<Record<string, unknown>> | undefined;

  constructor(code: ForkSummarizationRefusal, message: string, details?: Readonly<Record<string, unknown>>) {
    super(message);
    this.code = code;
    this.details = details;
  }
}
