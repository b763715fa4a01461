import { existsSync, linkSync, readdirSync, renameSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";

const SET_ASIDE = ".damaged-";

/**
 * Moves a file that can't be used any more out of the way, with its log. It must be closed, and can have another name by
 * now. Gives its new path.
 */
export function setAsideDatabase(path: string, currentPath = path): string {
  const keptPath = nameSetAside(path);
  moveDatabase(currentPath, keptPath);
  return keptPath;
}

/** The same, with another file taking its place. Whenever the process is killed, one of them is there. */
export function replaceDatabase(path: string, replacement: string): string {
  const keptPath = nameSetAside(path);
  moveLog(path, keptPath);
  try {
    linkSync(path, keptPath);
  } catch {
    // Some drives have one name for each file.
    renameSync(path, keptPath);
  }
  renameSync(replacement, path);
  return keptPath;
}

/** Gives a closed database another name, and its log too. */
export function moveDatabase(path: string, newPath: string): void {
  moveLog(path, newPath);
  renameSync(path, newPath);
}

// First the log: left behind, it would be replayed over the file that comes next.
function moveLog(path: string, newPath: string): void {
  if (existsSync(`${path}-wal`)) renameSync(`${path}-wal`, `${newPath}-wal`);
  rmSync(`${path}-shm`, { force: true });
}

function nameSetAside(path: string, time = Date.now()): string {
  const name = `${path}${SET_ASIDE}${new Date(time).toISOString().replace(/[:.]/g, "-")}`;
  // Several can be set aside at once.
  return existsSync(name) ? nameSetAside(path, time + 1) : name;
}

/** From its name, in milliseconds since the epoch. Null where somebody has given it another one. */
export function readTimeSetAside(path: string): number | null {
  const [, day, time] = /\.damaged-([\d-]{10})T([\d-]{12})Z(?:-wal)?$/.exec(path) ?? [];
  const text = time && `${day}T${time.replace("-", ":").replace("-", ":").replace("-", ".")}Z`;
  return text ? Date.parse(text) || null : null;
}

/** Every file that was set aside for this database, with the logs beside them. The newest database comes last. */
export function listSetAsideDatabases(path: string): string[] {
  return listFilesBeside(path, SET_ASIDE);
}

export function findNewestSetAsideDatabase(path: string): string | undefined {
  return listSetAsideDatabases(path).findLast(isDatabase);
}

/** The files whose names begin with that of the database and go on with these words, in the order of their names. */
export function listFilesBeside(path: string, continuation: string): string[] {
  const folder = dirname(path);
  const prefix = basename(path) + continuation;
  const names = existsSync(folder) ? readdirSync(folder).filter((name) => name.startsWith(prefix)) : [];
  return names.sort().map((name) => join(folder, name));
}

/** Not one of the files that SQLite keeps beside it. */
export const isDatabase = (file: string): boolean => !/-(wal|shm)$/.test(file);
