import { type RawBuilder, sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { BlockScope } from "../../data-grid/queries/block-filters.ts";
import { blocksBy } from "../../data-grid/queries/blocks-by.ts";
import { readSummary } from "../../data-grid/queries/read-summary.ts";
import { SELECT_CALENDARS } from "../../data-grid/queries/select-folders.ts";
import { allOf, type SqlCondition, where } from "../../data-grid/queries/ui-filters.ts";

/** People count a calendar's events, but not the calendar. */
const IS_COUNTED: SqlCondition = sql`held.entry NOT IN (${SELECT_CALENDARS})`;

/** For a FROM clause with `block`: `held` names the entry of each row, where that belongs to one. */
export const JOIN_ENTRIES: RawBuilder<unknown> = sql`
  LEFT JOIN block_entry AS held ON held.block = block._id AND ${IS_COUNTED}`;

/** To how many entries the blocks belong. */
export function countEntriesOf(db: QueryConnection, { search, index }: BlockScope): number {
  // The list puts the blocks into the order in which their entries are quickly looked up.
  const isInScope =
    search && sql<never>`held.block IN (SELECT block._id FROM ${blocksBy(index)} ${where(search)})`;
  const query = sql<{ entries: number }>`
    SELECT count(DISTINCT held.entry) AS entries FROM block_entry AS held ${where(allOf([isInScope, IS_COUNTED]))}`;
  return readSummary(db, query.compile(db.compose))[0]!.entries;
}
