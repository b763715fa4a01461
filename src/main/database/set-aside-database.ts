import { existsSync, linkSync, readdirSync, renameSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";

const SET_ASIDE = ".damaged-";

/** Moves a file that can't be used any more out of the way, with its log. It must be closed. Gives its new path. */
export function setAsideDatabase(path: string, now = new Date()): string {
  const keptPath = setAsideLog(path, now);
  renameSync(path, keptPath);
  return keptPath;
}

/** The same, with another file taking its place. Whenever the process is killed, one of them is there. */
export function replaceDatabase(path: string, replacement: string, now = new Date()): string {
  const keptPath = setAsideLog(path, now);
  try {
    linkSync(path, keptPath);
  } catch {
    // Some drives have one name for each file.
    renameSync(path, keptPath);
  }
  renameSync(replacement, path);
  return keptPath;
}

// First the log: left behind, it would be replayed over the file that comes next.
function setAsideLog(path: string, now: Date): string {
  const keptPath = `${path}${SET_ASIDE}${now.toISOString().replace(/[:.]/g, "-")}`;
  if (existsSync(`${path}-wal`)) renameSync(`${path}-wal`, `${keptPath}-wal`);
  rmSync(`${path}-shm`, { force: true });
  return keptPath;
}

/** Every file that was set aside for this database, with the logs beside them. The newest database comes last. */
export function listSetAsideDatabases(path: string): string[] {
  const folder = dirname(path);
  const prefix = basename(path) + SET_ASIDE;
  const names = existsSync(folder) ? readdirSync(folder).filter((name) => name.startsWith(prefix)) : [];
  return names.sort().map((name) => join(folder, name));
}

export function findNewestSetAsideDatabase(path: string): string | undefined {
  return listSetAsideDatabases(path).findLast((file) => !/-(wal|shm)$/.test(file));
}
