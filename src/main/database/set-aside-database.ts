import {
  closeSync,
  existsSync,
  fsyncSync,
  linkSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";

const SET_ASIDE = ".damaged-";
/** What SQLite would apply to whatever database lies beside it. */
const LOGS = ["-wal", "-journal"];

/**
 * Moves a file that can't be used any more out of the way, with its log. It must be closed, and can have another name by
 * now. Gives its new path.
 */
export function setAsideDatabase(path: string, currentPath = path): string {
  const keptPath = nameSetAside(path);
  moveDatabase(currentPath, keptPath);
  return keptPath;
}

/** Where to make the file that `replaceDatabase` puts in the place of this one. Removes one that was never finished. */
export function beginReplacement(path: string): string {
  const replacement = `${path}.new`;
  for (const ending of ["", "-shm", ...LOGS]) rmSync(replacement + ending, { force: true });
  return replacement;
}

/**
 * The same, with another file taking its place, which has to be complete and closed, too. Whenever the process is killed, one
 * of them is there. `tell` gets the new path of the old one before that happens. There may be none.
 */
export function replaceDatabase(
  path: string,
  replacement: string,
  tell?: (keptPath: string) => void,
): string {
  flush(replacement);
  const keptPath = nameSetAside(path);
  tell?.(keptPath);
  const hasLink = existsSync(path) && link(path, keptPath);
  moveLog(path, keptPath);
  // Some drives have one name for each file.
  if (!hasLink && existsSync(path)) renameSync(path, keptPath);
  renameSync(replacement, path);
  return keptPath;
}

function flush(path: string): void {
  const file = openSync(path, "r+");
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

function link(path: string, otherPath: string): boolean {
  try {
    linkSync(path, otherPath);
    return true;
  } catch {
    return false;
  }
}

/** Gives a closed database another name, and its log too. */
export function moveDatabase(path: string, newPath: string): void {
  moveLog(path, newPath);
  renameSync(path, newPath);
}

// First the log: left behind, it would be replayed over the file that comes next.
function moveLog(path: string, newPath: string): void {
  for (const ending of LOGS) if (existsSync(path + ending)) renameSync(path + ending, newPath + ending);
  rmSync(`${path}-shm`, { force: true });
}

function nameSetAside(path: string, time = Date.now()): string {
  const name = `${path}${SET_ASIDE}${new Date(time).toISOString().replace(/[:.]/g, "-")}`;
  // Several can be set aside at once.
  return existsSync(name) ? nameSetAside(path, time + 1) : name;
}

/** From its name, in milliseconds since the epoch. Null where somebody has given it another one. */
export function readTimeSetAside(path: string): number | null {
  const [, day, time] = /\.damaged-([\d-]{10})T([\d-]{12})Z(?:-wal|-journal)?$/.exec(path) ?? [];
  const text = time && `${day}T${time.replace("-", ":").replace("-", ":").replace("-", ".")}Z`;
  return text ? Date.parse(text) || null : null;
}

/** Every file that was set aside for this database, with the logs beside them. The newest database comes last. */
export function listSetAsideDatabases(path: string): string[] {
  return listFilesBeside(path, SET_ASIDE);
}

/** The files whose names begin with that of the database and go on with these words, in the order of their names. */
export function listFilesBeside(path: string, continuation: string): string[] {
  const folder = dirname(path);
  const prefix = basename(path) + continuation;
  const names = existsSync(folder) ? readdirSync(folder).filter((name) => name.startsWith(prefix)) : [];
  return names.sort().map((name) => join(folder, name));
}

/** Not one of the files that SQLite keeps beside it. */
export const isDatabase = (file: string): boolean => !/-(wal|shm|journal)$/.test(file);
