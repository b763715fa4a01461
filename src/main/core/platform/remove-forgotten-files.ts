import { lstat, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { messageOf } from "../../libs/message-of.ts";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.platform.temporary-files");

/** Much longer than anybody works with a temporary file. */
const LIFETIME_MS = 7 * 24 * 60 * 60_000;

/**
 * Deletes the temporary files that a crash has kept earlier runs from deleting. They can be as large as the user's
 * archives. The folders stay, since somebody may be about to write into them, and so does what somebody still awaits. Never fails.
 */
export async function removeForgottenFiles(
  folder: string,
  isAwaited: (path: string) => boolean = () => false,
): Promise<void> {
  const unlessGone = (error: unknown) => {
    if (hasErrorCode(error, "ENOENT")) return;
    logger.warn("Old temporary files could not be deleted", { folder, error: messageOf(error) });
  };
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(unlessGone);
  for (const entry of entries ?? []) {
    const path = join(entry.parentPath, entry.name);
    if (!entry.isDirectory() && !isAwaited(path)) await removeIfForgotten(path).catch(unlessGone);
  }
}

async function removeIfForgotten(path: string): Promise<void> {
  // The other times of a file that was copied or unpacked can be much older than itself.
  const { ctimeMs } = await lstat(path);
  if (ctimeMs < Date.now() - LIFETIME_MS) await rm(path);
}
