import { type RawBuilder, sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readSummary } from "./read-summary.ts";

const READ_AT_ONCE = 5000;

/**
 * A page of ids that takes long to find, wherever it starts. Those around it are read along, so that whoever scrolls on
 * gets them from memory. `select` puts the range into the query.
 */
export function readIdsAround(
  db: QueryConnection,
  select: (range: RawBuilder<unknown>) => RawBuilder<{ _id: number }>,
  { limit, offset }: { readonly limit: number; readonly offset: number },
): number[] {
  const start = offset - (offset % READ_AT_ONCE);
  const count = Math.ceil((offset + limit - start) / READ_AT_ONCE) * READ_AT_ONCE;
  const rows = readSummary(db, select(sql`LIMIT ${count} OFFSET ${start}`).compile(db.compose));
  return rows.slice(offset - start, offset - start + limit).map(({ _id }) => _id);
}
