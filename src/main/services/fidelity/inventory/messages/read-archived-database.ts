import { existsSync, rmSync } from "node:fs";
import Database from "better-sqlite3";

/** Reads a database without changing it. What SQLite puts beside some is gone afterwards. */
export function readArchivedDatabase<Result>(
  path: string,
  read: (database: Database.Database) => Result,
): Result {
  const companions = [`${path}-shm`, `${path}-wal`].filter((companion) => !existsSync(companion));
  const database = new Database(path, { readonly: true, fileMustExist: true });
  try {
    return read(database);
  } finally {
    database.close();
    for (const companion of companions) rmSync(companion, { force: true });
  }
}
