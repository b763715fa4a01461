export type AttachmentGrantErrorCode =
  | "scope_denied"
  | "grant_missing"
  | "grant_revoked"
  | "grant_expired"
  | "operation_not_allowed"
  | "invalid_grant";

/** Why something can't be attached, or no longer be used. */
export class AttachmentGrantError extends Error {
  override readonly name = "AttachmentGrantError";
  readonly code: AttachmentGrantErrorCode;

  constructor(code: AttachmentGrantErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}
