import Database from "better-sqlite3";
import { messageOf } from "./message-of.ts";
import { SqliteFetchError } from "./sqlite-fetch-error.ts";

export interface SqliteFetchQuery {
  readonly query: string;
  /** What the query is for, in a few words. */
  readonly label?: string;
  /** Values for the question marks of the query. */
  readonly parameters?: readonly unknown[];
}

/** Runs one query on another program's database, of which nothing stays open. */
export function fetchDataStrict<Row = Record<string, unknown>>(
  query: SqliteFetchQuery,
  dbPath: string,
  readOnly = true,
): Row[] {
  const described = `'${describeQuery(query)}'`;
  const database = open(dbPath, readOnly, described);
  try {
    if (!readOnly) database.pragma("journal_mode = WAL");
    return database.prepare<unknown[], Row>(query.query).all(...(query.parameters ?? []));
  } catch (cause) {
    const message = `Sqlite query ${described} failed (db: ${dbPath}): ${messageOf(cause)}`;
    throw new SqliteFetchError("query", message, cause);
  } finally {
    database.close();
  }
}

export function describeQuery({ label, query }: SqliteFetchQuery): string {
  return label ?? query;
}

function open(dbPath: string, readonly: boolean, described: string): Database.Database {
  let database: Database.Database | undefined;
  try {
    database = new Database(dbPath, { readonly, fileMustExist: true });
    // Only the first look into a file shows whether it is a database.
    database.pragma("schema_version");
    return database;
  } catch (cause) {
    database?.close();
    const message = `Sqlite open failed for query ${described} (db: ${dbPath}): ${messageOf(cause)}`;
    throw new SqliteFetchError("open", message, cause);
  }
}
