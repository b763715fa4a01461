import { open } from "node:fs/promises";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { mapConcurrently } from "../../../libs/map-concurrently.ts";

const FILES_AT_ONCE = 32;

/** Has the system write files and folders to the disk; together, since many take little longer than one. */
export async function flushFiles(paths: readonly string[]): Promise<void> {
  await mapConcurrently(paths, FILES_AT_ONCE, flush);
}

async function flush(path: string): Promise<void> {
  try {
    // Windows flushes only what is open for writing.
    await using file = await open(path, process.platform === "win32" ? "r+" : "r");
    await file.sync();
  } catch (error) {
    // Some platforms can't flush a folder or a write-protected file.
    if (!hasErrorCode(error, "EACCES", "EPERM", "EISDIR", "EINVAL")) throw error;
  }
}
