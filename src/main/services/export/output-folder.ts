import { mkdir, stat } from "node:fs/promises";
import { PathBlacklist } from "../../filesystem/guards/path-blacklist.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { ExportError } from "./pipeline/export-error.ts";

/** The window and schedules write into a folder that somebody chose. All others may name a new one. */
const CHOOSING_CALLERS: readonly string[] = ["renderer", "scheduler"];

/**
 * To be called when an export is started or scheduled, and never later: were a chosen folder made anew, what belongs on a
 * drive that is away would land beside it.
 */
export async function prepareOutputFolder(path: string, callerType: string): Promise<void> {
  PathBlacklist.validate(path, "write");
  if (!CHOOSING_CALLERS.includes(callerType)) await mkdir(path, { recursive: true });
  await stat(path).catch((error: unknown) => {
    throw hasErrorCode(error, "ENOENT") ? outputFolderIsGone(path, error) : error;
  });
}

export const OUTPUT_FOLDER_GONE = "OUTPUT_FOLDER_GONE";

export function outputFolderIsGone(path: string, cause?: unknown): ExportError {
  const message = `The folder “${path}” is not there. If it is on another drive, connect it.`;
  return new ExportError(message, OUTPUT_FOLDER_GONE, { fatal: true }, cause);
}
