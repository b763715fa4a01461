import { existsSync, readdirSync, renameSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";

const SET_ASIDE = ".damaged-";

/** Moves a file that can't be used any more out of the way, with its log. It must be closed. Gives its new path. */
export function setAsideDatabase(path: string, now = new Date()): string {
  const keptPath = `${path}${SET_ASIDE}${now.toISOString().replace(/[:.]/g, "-")}`;
  // First the log: left behind, it would be replayed over the file that comes next.
  if (existsSync(`${path}-wal`)) renameSync(`${path}-wal`, `${keptPath}-wal`);
  rmSync(`${path}-shm`, { force: true });
  renameSync(path, keptPath);
  return keptPath;
}

/** The file that was set aside last, if there is one. */
export function findSetAsideDatabase(path: string): string | undefined {
  const prefix = basename(path) + SET_ASIDE;
  const names = readdirSync(dirname(path)).filter(
    (name) => name.startsWith(prefix) && !name.endsWith("-wal"),
  );
  const newest = names.sort().at(-1);
  return newest && join(dirname(path), newest);
}
