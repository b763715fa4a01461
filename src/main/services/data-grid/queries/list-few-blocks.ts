import { type RawBuilder, sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { remember } from "./read-summary.ts";

const LONGEST_LIST = 150_000;

/** The ids that a query gives; nothing where there are many. */
export function listFewBlocks(
  db: QueryConnection,
  select: RawBuilder<{ _id: number }>,
): readonly number[] | undefined {
  const query = sql`${select} LIMIT ${LONGEST_LIST + 1}`.compile(db.compose);
  const ids = remember(db, query, () => db.values<number>(query));
  return ids.length > LONGEST_LIST ? undefined : ids;
}
