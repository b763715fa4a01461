import { existsSync } from "node:fs";
import Database from "better-sqlite3";
import { nameFaultyFile } from "../connection/file-fault.ts";

/**
 * Fails where the file already has tables, but not the one by which its kind is known: it belongs to something else.
 * The file stays as it was to the last byte, which it would not once it is opened for use.
 */
export function refuseForeignFile(path: string, knownTable: string): void {
  if (!existsSync(path)) return;
  const tables = readTableNames(path);
  if (tables.length === 0 || tables.includes(knownTable)) return;
  throw new Error(`${path} holds other tables (${tables[0]}) than expected and was left as it was`);
}

function readTableNames(path: string): string[] {
  // A connection that may write folds a log left by a crash into the file; one that may not leaves a log behind.
  const connection = new Database(path, { readonly: existsSync(`${path}-wal`) });
  try {
    return connection
      .prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'table'")
      .pluck()
      .all();
  } catch (error) {
    throw nameFaultyFile(error, path);
  } finally {
    connection.close();
  }
}
