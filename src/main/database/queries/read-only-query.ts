import Database from "better-sqlite3";
import { addAccentFunction } from "./add-accent-function.ts";

export interface ReadOnlyQuery {
  readonly databasePath: string;
  readonly sql: string;
  readonly parameters: readonly unknown[];
}

/** Reads on a connection of its own, which leaves nothing open behind: the file may be deleted or replaced at any time. */
export function runReadOnlyQuery({ databasePath, sql, parameters }: ReadOnlyQuery): unknown[] {
  const database = new Database(databasePath, { readonly: true });
  try {
    addAccentFunction(database);
    return database.prepare(sql).all(...parameters);
  } finally {
    database.close();
  }
}
