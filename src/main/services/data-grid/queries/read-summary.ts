import { hash } from "node:crypto";
import type { CompiledQuery } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

interface Summaries {
  /** SQLite counts what others have changed. */
  readonly dataVersion: number;
  readonly rows: Map<string, readonly unknown[]>;
  rowCount: number;
}

const MAX_KNOWN = 1000;
const MAX_KNOWN_ROWS = 200_000;

const known = new WeakMap<QueryConnection, Summaries>();

/**
 * For queries that read much and give little. A reader remembers what they gave until somebody writes to the database:
 * who scrolls through a list asks for its length with each page.
 */
export function readSummary<Row>(db: QueryConnection, query: CompiledQuery<Row>): readonly Row[] {
  // The version says nothing about a connection's own changes.
  if (!db.raw.readonly) return db.all(query);
  const summaries = findSummaries(db);
  const key = hash("sha256", JSON.stringify([query.sql, query.parameters]));
  const remembered = summaries.rows.get(key) as readonly Row[] | undefined;
  if (remembered) return remembered;
  const rows = db.all(query);
  summaries.rows.set(key, rows);
  summaries.rowCount += rows.length;
  if (summaries.rows.size > MAX_KNOWN || summaries.rowCount > MAX_KNOWN_ROWS) known.delete(db);
  return rows;
}

function findSummaries(db: QueryConnection): Summaries {
  const { data_version: dataVersion } = db.get<{ data_version: number }>("PRAGMA data_version")!;
  const last = known.get(db);
  if (last?.dataVersion === dataVersion) return last;
  const summaries: Summaries = { dataVersion, rows: new Map(), rowCount: 0 };
  known.set(db, summaries);
  return summaries;
}
