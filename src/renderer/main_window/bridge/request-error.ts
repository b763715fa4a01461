/** What the main part answered instead of a result. */
export class RequestError extends Error {
  readonly channel: string;
  /** Names the failure, where the main part knows it. */
  readonly code: string;
  readonly details: Readonly<Record<string, unknown>>;

  constructor(
    channel: string,
    message: string,
    code = "UNKNOWN_ERROR",
    details: Readonly<Record<string, unknown>> = {},
  ) {
    super(message);
    this.name = "RequestError";
    this.channel = channel;
    this.code = code;
    this.details = details;
  }
}
