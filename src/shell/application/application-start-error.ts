export type ApplicationStartErrorCode = "already-running" | "folder-in-use" | "folder-not-writable";

/** The message is meant for the user; the cause holds what developers need. */
export class ApplicationStartError extends Error {
  readonly code: ApplicationStartErrorCode;

  constructor(code: ApplicationStartErrorCode, message: string, cause?: unknown) {
    super(message, { cause });
    this.name = "ApplicationStartError";
    this.code = code;
  }
}
