import { hash } from "node:crypto";
import type { CompiledQuery } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

interface Summaries {
  /** SQLite counts what others have changed. */
  readonly dataVersion: number;
  readonly rows: Map<string, readonly unknown[]>;
  rowCount: number;
  /** The last long list. */
  list?: { readonly key: string; readonly ids: Float64Array };
  /** The last thing that was made of several answers. */
  whole?: { readonly key: string; readonly value: unknown };
}

const MAX_KNOWN = 1000;
const MAX_KNOWN_ROWS = 200_000;

const known = new WeakMap<QueryConnection, Summaries>();

/**
 * For queries that read much and give little. A reader remembers what they gave until somebody writes to the database:
 * who scrolls through a list asks for its length with each page.
 */
export function readSummary<Row>(db: QueryConnection, query: CompiledQuery<Row>): readonly Row[] {
  return remember(db, query, () => db.all(query));
}

/** As `readSummary`, for what takes several queries. `query` tells it from others. */
export function remember<Row>(
  db: QueryConnection,
  query: CompiledQuery,
  read: () => readonly Row[],
): readonly Row[] {
  // The version says nothing about a connection's own changes.
  if (!db.raw.readonly) return read();
  const summaries = findSummaries(db);
  const key = keyOf(query);
  const remembered = summaries.rows.get(key) as readonly Row[] | undefined;
  const rows = remembered ?? read();
  if (!remembered) summaries.rowCount += rows.length;
  // The last one used stands last.
  summaries.rows.delete(key);
  summaries.rows.set(key, rows);
  forgetOldest(summaries);
  return rows;
}

function forgetOldest(summaries: Summaries): void {
  for (const [key, { length }] of summaries.rows) {
    if (summaries.rows.size <= MAX_KNOWN && summaries.rowCount <= MAX_KNOWN_ROWS) return;
    summaries.rows.delete(key);
    summaries.rowCount -= length;
  }
}

/** As `readSummary`, for the ids of any number of blocks. Only the last of these lists is remembered. */
export function readAllIds(db: QueryConnection, query: CompiledQuery<{ _id: number }>): Float64Array {
  const remembered = findRememberedIds(db, query);
  if (remembered) return remembered;
  const ids = Float64Array.from(db.values<number>(query));
  if (db.raw.readonly) findSummaries(db).list = { key: keyOf(query), ids };
  return ids;
}

export function findRememberedIds(
  db: QueryConnection,
  query: CompiledQuery<{ _id: number }>,
): Float64Array | undefined {
  const list = db.raw.readonly ? findSummaries(db).list : undefined;
  return list?.key === keyOf(query) ? list.ids : undefined;
}

/** As `readSummary`, for what is made of several answers. The key names it; only the last one is remembered. */
export function rememberWhole<Value>(db: QueryConnection, key: string, make: () => Value): Value {
  if (!db.raw.readonly) return make();
  const { whole } = findSummaries(db);
  if (whole?.key === key) return whole.value as Value;
  const value = make();
  findSummaries(db).whole = { key, value };
  return value;
}

function keyOf(query: CompiledQuery): string {
  return hash("sha256", JSON.stringify([query.sql, query.parameters]));
}

function findSummaries(db: QueryConnection): Summaries {
  const { data_version: dataVersion } = db.get<{ data_version: number }>("PRAGMA data_version")!;
  const last = known.get(db);
  if (last?.dataVersion === dataVersion) return last;
  const summaries: Summaries = { dataVersion, rows: new Map(), rowCount: 0 };
  known.set(db, summaries);
  return summaries;
}
