import type { RawBuilder } from "kysely";
import { sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readSummary } from "./read-summary.ts";

const LONGEST_LIST = 50_000;

/** The ids that a query gives; nothing where there are many. */
export function listFewBlocks(
  db: QueryConnection,
  select: RawBuilder<{ _id: number }>,
): readonly number[] | undefined {
  const query = sql<{ _id: number }>`${select} LIMIT ${LONGEST_LIST + 1}`;
  const rows = readSummary(db, query.compile(db.compose));
  return rows.length > LONGEST_LIST ? undefined : rows.map(({ _id }) => _id);
}
