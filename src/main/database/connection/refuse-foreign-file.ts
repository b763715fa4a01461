import { existsSync } from "node:fs";
import Database from "better-sqlite3";

/** The table that each database has from its first version on. */
const FIRST_TABLES: Readonly<Record<string, string>> = {
  "actors.db": "users",
  "agent-receipts.db": "agent_run_receipts",
  "agent-workspace.db": "agent_workspaces",
  "eventstore.db": "events",
  "memory.db": "agent_threads",
};

/** The file is another program's. */
export class ForeignFileError extends Error {
  override readonly name = "ForeignFileError";
}

/**
 * Fails where the file has tables, but not those of this database: it belongs to another program. The file stays as
 * it was to the last byte, which it would not once it is opened for use.
 */
export function refuseForeignFile(path: string, database: string): void {
  const firstTable = database.endsWith("-semantic.db") ? "semantic_collections" : FIRST_TABLES[database];
  if (!firstTable || !existsSync(path)) return;
  const tables = readTableNames(path);
  if (tables.length === 0 || tables.includes(firstTable)) return;
  throw new ForeignFileError(
    `the file holds other tables (${tables[0]}) than expected and was left as it was`,
  );
}

function readTableNames(path: string): string[] {
  // A connection that may write folds a log left by a crash into the file; one that may not leaves a log behind.
  const connection = new Database(path, { readonly: existsSync(`${path}-wal`) });
  try {
    return connection
      .prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'table'")
      .pluck()
      .all();
  } finally {
    connection.close();
  }
}
