export type ShellActionErrorCode = "cross-vault-denied" | "datastore-not-found" | "no-vault-context";

/** An action asked for a target that its caller may not use. */
export class ShellActionError extends Error {
  override readonly name = "ShellActionError";
  readonly code: ShellActionErrorCode;

  constructor(message: string, code: ShellActionErrorCode) {
    super(message);
    this.code = code;
  }
}
