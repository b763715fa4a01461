import type { CompiledQuery } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

interface KnownSummaries {
  /** SQLite counts what others have changed. */
  readonly dataVersion: number;
  readonly rows: Map<string, readonly unknown[]>;
}

const MAX_KNOWN = 200;

const known = new WeakMap<QueryConnection, KnownSummaries>();

/**
 * For queries that read many rows and give few. A reader remembers what they gave until somebody writes to the
 * database: who scrolls through a list asks for its length with each page.
 */
export function readSummary<Row>(db: QueryConnection, query: CompiledQuery<Row>): readonly Row[] {
  // The version says nothing about a connection's own changes.
  if (!db.raw.readonly) return db.all(query);
  const summaries = findKnown(db);
  const key = JSON.stringify([query.sql, query.parameters]);
  const remembered = summaries.get(key) as readonly Row[] | undefined;
  if (remembered) return remembered;
  if (summaries.size >= MAX_KNOWN) summaries.clear();
  const rows = db.all(query);
  summaries.set(key, rows);
  return rows;
}

function findKnown(db: QueryConnection): KnownSummaries["rows"] {
  const { data_version: dataVersion } = db.get<{ data_version: number }>("PRAGMA data_version")!;
  const last = known.get(db);
  if (last?.dataVersion === dataVersion) return last.rows;
  const rows: KnownSummaries["rows"] = new Map();
  known.set(db, { dataVersion, rows });
  return rows;
}
