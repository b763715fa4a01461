import { constants, existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { hasErrorCode } from "../../../../libs/has-error-code.ts";
import { copyLiveDatabase } from "../../packages/copy-live-database.ts";
import { copyWholeFile } from "../../packages/copy-whole-file.ts";
import { UnusableExportError } from "../unusable-export-error.ts";

/** With these SQLite completes a database that was not closed. */
const COMPANIONS = ["-wal", "-journal"];

/**
 * Copies a database, as it is at this moment, into a folder of ours. To read it where it lies would hold up the program
 * that it belongs to, and leave files beside it.
 */
export async function takeSnapshot(
  path: string,
  folder: string,
  name = `snapshot-${basename(path)}`,
): Promise<string> {
  const snapshot = join(folder, name);
  await mkdir(folder, { recursive: true });
  try {
    const isInUse = existsSync(`${path}-shm`);
    if (isInUse) await copyLiveDatabase(path, snapshot);
    else {
      for (const companion of ["", ...COMPANIONS].filter((each) => existsSync(path + each))) {
        await copyWholeFile(path + companion, snapshot + companion, constants.COPYFILE_FICLONE);
      }
    }
    return snapshot;
  } catch (cause) {
    if (isRefused(cause)) throw new UnusableExportError(explainRefusal(path), { cause });
    throw cause;
  }
}

const isRefused = (error: unknown): boolean =>
  hasErrorCode(error, "EPERM", "EACCES", "SQLITE_AUTH", "SQLITE_PERM", "SQLITE_CANTOPEN");

function explainRefusal(path: string): string {
  return (
    `Kestrune may not read “${path}”. ` +
    "If you are on macOS, ensure Full Disk Access is enabled for this application: " +
    "go to System Settings > Privacy & Security > Full Disk Access, and start Kestrune again."
  );
}
