import { mkdirSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/**
 * Keeps this process's temporary files on the volume of the user's data. Elsewhere they may fill the memory, and
 * finished files could not simply be moved to where they belong. Threads that run already keep the old folder.
 */
export function moveTemporaryFiles(userDataFolder: string): void {
  if (volumeOf(tmpdir()) === volumeOf(userDataFolder)) return;
  const folder = join(userDataFolder, "config", "temp");
  mkdirSync(folder, { recursive: true });
  process.env[process.platform === "win32" ? "TEMP" : "TMPDIR"] = folder;
}

function volumeOf(folder: string): number | undefined {
  return statSync(folder, { throwIfNoEntry: false })?.dev;
}
