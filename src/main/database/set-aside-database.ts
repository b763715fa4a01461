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
