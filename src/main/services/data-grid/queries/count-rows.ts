import { type RawBuilder, sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readSummary } from "./read-summary.ts";
import { type MaybeCondition, where } from "./ui-filters.ts";

/** The source is a table's name or what stands in a FROM clause. */
export function countRows(
  db: QueryConnection,
  source: string | RawBuilder<unknown>,
  condition: MaybeCondition,
): number {
  const from = typeof source === "string" ? sql.table(source) : source;
  const query = sql<{ count: number }>`SELECT count(*) AS count FROM ${from} ${where(condition)}`;
  return readSummary(db, query.compile(db.compose))[0]!.count;
}
