import { ZodError } from "zod";

/** An invocation can't be recorded as it was. */
export class ReceiptConstructionError extends Error {
  override readonly name = "ReceiptConstructionError";
  override readonly cause: ZodError;
  readonly actionId: string;

  constructor(message: string, actionId: string, cause = new ZodError([])) {
    super(message);
    this.actionId = actionId;
    this.cause = cause;
  }
}
