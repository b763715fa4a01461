/**
 * Gives failures of action work a fixed code that callers can branch on, in an error that keeps
 * the message and what was originally thrown as cause.
 */
export type ActionWorkErrorCode =
  | "descriptor-not-found"
  | "unsupported-mode"
  | "invalid-descriptor"
  | "missing-invocation-correlation"
  | "missing-vault"
  | "vault-mismatch"
  | "actor-mismatch"
  | "job-not-found"
  | "not-cancellable"
  | "sink-failed"
  | "handler-failed";

export class ActionWorkRuntimeError extends Error {
  override readonly name = "ActionWorkRuntimeError";
  readonly code: ActionWorkErrorCode;

  constructor(code: ActionWorkErrorCode, message: string, cause?: unknown) {
    super(message, { cause });
    this.code = code;
  }
}
