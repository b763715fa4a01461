/*
 * Reports that a probe could not write to a folder, with advice for the user in the message, the
 * path as a field and the underlying error as cause.
 */
import { messageOf } from "../../../libs/message-of.ts";

export class PreflightPermissionError extends Error {
  override readonly name = "PreflightPermissionError";
  readonly path: string;

  constructor(path: string, cause: unknown) {
    const advice = "Move the vault to a location with write access and retry the import.";
    super(
      `Preflight permission probe failed at "${path}": cannot write to the resource directory. ${advice} ` +
        `(underlying: ${messageOf(cause)})`,
      { cause },
    );
    this.path = path;
  }
}
