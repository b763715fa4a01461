import { existsSync } from "node:fs";
import { chmod } from "node:fs/promises";
import { basename, join } from "node:path";
import { hasErrorCode } from "../../../../libs/has-error-code.ts";
import { copyLiveDatabase } from "../../packages/copy-live-database.ts";
import { UnusableExportError } from "../unusable-export-error.ts";

const OWN_FILE = 0o600;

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
  try {
    await copyLiveDatabase(path, snapshot);
    for (const file of [snapshot, `${snapshot}-wal`]) if (existsSync(file)) await makeOwn(file);
    return snapshot;
  } catch (cause) {
    if (isRefused(cause)) throw new UnusableExportError(explainRefusal(path), { cause });
    throw cause;
  }
}

/**
 * The copy of a protected file would be protected, too. The folder may lie on the vault's drive: one that knows no such
 * rights refuses to change them.
 */
async function makeOwn(file: string): Promise<void> {
  await chmod(file, OWN_FILE).catch(() => {});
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
