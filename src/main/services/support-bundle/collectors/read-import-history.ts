/*
 * Reads the fifty newest imports and the fifty newest updates of a vault, and how many of each
 * there are in total. Both lists come from one query builder and differ in their table and
 * columns. A list whose query fails is empty and noted among the failures, while a count that
 * fails is just 0.
 */
import type Database from "better-sqlite3";
import { readDatabase } from "../../../database/vault/probe-vault-database.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { redactDiagnosticString } from "../redaction/redact-diagnostics.ts";
import { DATASTORE_NAME } from "./datastore-name.ts";
import { type FailedQuery, queryOr } from "./failed-query.ts";

type EventRow = Readonly<Record<string, string | number | null>>;

export interface ImportHistory {
  readonly imports: readonly EventRow[];
  readonly updates: readonly EventRow[];
  readonly totalImportEvents: number;
  readonly totalUpdateEvents: number;
  readonly collectedAt: string;
}

/**
 * Built once on loading. This can stand above newestEvents because function declarations are
 * hoisted.
 */
const IMPORTS = newestEvents(
  "event_import",
  "datastore.source_domain, datastore.source_uri",
  "added_blocks, added_root_blocks, word_count, character_count",
);

const UPDATES = newestEvents(
  "event_update",
  "unchanged_blocks, changed_blocks, deleted_blocks",
  "added_blocks, added_root_blocks",
);

export function readImportHistory(dbPath: string): {
  readonly record: ImportHistory;
  readonly failures: readonly FailedQuery[];
} {
  const failures: FailedQuery[] = [];
  const record = readDatabase(dbPath, (database) => {
    const list = (sql: string, message: string) =>
      queryOr(
        [],
        () => database.prepare<[], EventRow>(sql).all(),
        (error) => failures.push({ message, error: messageOf(error) }),
      );
    // The source_uri of an import is redacted before the record is handed back, and an empty one
    // becomes null. The updates don't select that column, so they pass as they are.
    return {
      imports: list(IMPORTS, "Import history query failed").map((row) => ({
        ...row,
        source_uri: row.source_uri ? redactDiagnosticString(String(row.source_uri)) : null,
      })),
      updates: list(UPDATES, "Update history query failed"),
      totalImportEvents: count(database, "event_import"),
      totalUpdateEvents: count(database, "event_update"),
      collectedAt: new Date().toISOString(),
    };
  });
  return { record, failures };
}

/**
 * Columns go into the SQL as text, so they have to be constants. One without a prefix, such as
 * added_blocks, may occur in only one of the joined tables, or SQLite rejects it as ambiguous. An
 * event whose datastore is gone stays in the list with null names, but a row without its event
 * drops out.
 */
function newestEvents(table: "event_import" | "event_update", ...columns: readonly string[]): string {
  return `
    SELECT happened.event_id, event.guid, event.ctime, ${columns.join(", ")},
      ${DATASTORE_NAME} AS datastore_name, datastore.guid AS datastore_guid, datasource.name AS datasource_name
    FROM ${table} AS happened
    JOIN event ON event._id = happened.event_id
    LEFT JOIN datastore ON datastore._id = happened.datastore
    LEFT JOIN datasource ON datasource._id = datastore.datasource
    ORDER BY event.ctime DESC LIMIT 50`;
}

/**
 * Counts the table alone, without the joins and the limit, so the total can exceed the length of
 * the list.
 */
function count(database: Database.Database, table: "event_import" | "event_update"): number {
  return queryOr(0, () => database.prepare<[], number>(`SELECT COUNT(*) FROM ${table}`).pluck().get() ?? 0);
}
