import { mkdir, stat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { PathBlacklist } from "../../filesystem/guards/path-blacklist.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { messageOf } from "../../libs/message-of.ts";
import { ExportError } from "./pipeline/export-error.ts";

/** The window and schedules write into a folder that somebody chose. All others may name a new one. */
const CHOOSING_CALLERS: readonly string[] = ["renderer", "scheduler"];

/**
 * To be called when an export is started or scheduled, and never later: were a chosen folder made anew, what belongs on a
 * drive that is away would land beside it. Gives what is wrong with the folder, if anything.
 */
export async function prepareOutputFolder(path: string, callerType: string): Promise<string | undefined> {
  if (!isAbsolute(path)) return "The folder has to be named by its whole path.";
  try {
    PathBlacklist.validate(path, "write");
    if (!CHOOSING_CALLERS.includes(callerType)) await mkdir(path, { recursive: true });
    await stat(path);
    return undefined;
  } catch (error) {
    return messageOf(hasErrorCode(error, "ENOENT") ? outputFolderIsGone(path) : error);
  }
}

export const OUTPUT_FOLDER_GONE = "OUTPUT_FOLDER_GONE";

export function outputFolderIsGone(path: string, cause?: unknown): ExportError {
  const message = `The folder “${path}” is not there. If it is on another drive, connect it.`;
  return new ExportError(message, OUTPUT_FOLDER_GONE, { fatal: true }, cause);
}
