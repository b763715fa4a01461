import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { ExportError } from "../pipeline/export-error.ts";

/** With these the next file would fail like the one before: the disk is full, or it is gone. */
const LOST_DESTINATION = ["ENOSPC", "EDQUOT", "EROFS", "EIO", "ENODEV", "ENXIO"];

/** Throws an `ExportError` when no other file would arrive either. */
export function giveUpWithoutDestination(error: unknown): void {
  if (hasErrorCode(error, ...LOST_DESTINATION)) {
    throw new ExportError(messageOf(error), "PACKAGING_FAILED", { fatal: true }, error);
  }
}
