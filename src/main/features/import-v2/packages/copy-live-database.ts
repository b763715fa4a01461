import { mkdir, stat } from "node:fs/promises";
import { dirname } from "node:path";
import Database from "better-sqlite3";

/** Whether the file is a SQLite database whose newest changes still stand beside it. */
export async function hasWriteAheadLog(path: string): Promise<boolean> {
  return stat(`${path}-wal`).then(
    ({ size }) => size > 0,
    () => false,
  );
}

/** Copies a database that another program may be writing, with all that it has committed so far. */
export async function copyLiveDatabase(source: string, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true });
  const database = new Database(source, { readonly: true, fileMustExist: true });
  try {
    await database.backup(target);
  } finally {
    database.close();
  }
}
