import { execFile } from "node:child_process";
import { open } from "node:fs/promises";
import { promisify } from "node:util";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { mapConcurrently } from "../../../libs/map-concurrently.ts";

const FILES_AT_ONCE = 32;
const MANY_FILES = 100;

/** Has the system write files and folders of one drive to the disk. */
export async function flushFiles(paths: readonly string[]): Promise<void> {
  if (paths.length > MANY_FILES && (await flushDriveOf(paths[0]!))) return;
  await mapConcurrently(paths, FILES_AT_ONCE, flush);
}

/** Thousands of files are on the disk much sooner when all that waits goes there at once. False where that can't be had. */
async function flushDriveOf(path: string): Promise<boolean> {
  if (process.platform !== "linux") return false;
  return promisify(execFile)("sync", ["--file-system", path]).then(
    () => true,
    () => false,
  );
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
