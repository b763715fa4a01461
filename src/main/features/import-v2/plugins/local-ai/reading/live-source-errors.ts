import { hasErrorCode } from "../../../../../libs/has-error-code.ts";

const VANISHED = ["ENOENT", "ENOTDIR", "ESTALE"];
const BARRED = ["EACCES", "EPERM", "EBUSY"];
/** A link that leads back to itself, and a name that has become a folder. */
const CHANGED = ["ELOOP", "EISDIR"];

/** Whether a file could not be read only because its folder is in use: it was deleted, replaced or locked meanwhile. */
export function isExpectedLiveSourceFsError(error: unknown): boolean {
  return hasErrorCode(error, ...VANISHED, ...BARRED, ...CHANGED) || isRefused(error);
}

/** Whether there is no such file any more. */
export function isGone(error: unknown): boolean {
  return hasErrorCode(error, ...VANISHED);
}

export function readFsErrorCode(error: unknown): string | null {
  return error instanceof Error && "code" in error && typeof error.code === "string" ? error.code : null;
}

// A file that was replaced by a link to a place that the import may not read.
function isRefused(error: unknown): boolean {
  return error instanceof Error && error.message.startsWith("Permission denied: read");
}
