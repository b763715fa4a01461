import { type RawBuilder, sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { blocksBy } from "../../data-grid/queries/blocks-by.ts";
import { countRows } from "../../data-grid/queries/count-rows.ts";
import { selectAroundTime, selectOfAppointments } from "../../data-grid/queries/select-around-time.ts";
import {
  buildOwnTimeCondition,
  buildTimeCondition,
  isTimeBound,
  OWN_TIME,
  type TimeBound,
} from "../../data-grid/queries/time-condition.ts";
import { allOf, type MaybeCondition, type SqlCondition } from "../../data-grid/queries/ui-filters.ts";

/** What only has a day may be compared with another time of it, and that day may begin elsewhere. */
const TWO_DAYS_MS = 2 * 24 * 60 * 60 * 1000;
/** To find a block by its time takes so many times longer than to look at the next one. */
const COST_OF_FINDING = 8;

/**
 * Takes the bounds of blocks' own times out of the filters. To look these times up takes long for a whole vault: here it is
 * done once for all bounds, and for few blocks.
 */
export function takeOwnTime(
  db: QueryConnection,
  filters: readonly UiFilter[],
): { readonly others: readonly UiFilter[]; readonly isInTime: MaybeCondition } {
  const isOfOwnTime = (filter: UiFilter): filter is TimeBound =>
    filter.field === OWN_TIME && isTimeBound(filter);
  const bounds = filters.filter(isOfOwnTime);
  if (bounds.length === 0) return { others: filters, isInTime: undefined };
  return { others: filters.filter((filter) => !isOfOwnTime(filter)), isInTime: isWithin(db, bounds) };
}

function isWithin(db: QueryConnection, bounds: readonly TimeBound[]): MaybeCondition {
  const isAround = (time: RawBuilder<number>): SqlCondition => {
    const passes = bounds.map(({ operator, value }) =>
      operator === "gte" ? sql`${time} >= ${value - TWO_DAYS_MS}` : sql`${time} <= ${value + TWO_DAYS_MS}`,
    );
    return sql`(${sql.join(passes, sql` AND `)})`;
  };
  const isOwnWithin = buildOwnTimeCondition(bounds);
  const writtenThen = countRows(db, blocksBy("idx_block_ctime"), isAround(sql.ref("block.ctime")));
  if (writtenThen * COST_OF_FINDING < countRows(db, "block", undefined)) {
    return allOf([sql`block._id IN (${selectAroundTime(isAround)})`, isOwnWithin]);
  }
  const isWrittenWithin = allOf(bounds.map((bound) => buildTimeCondition({ ...bound, field: "ctime" })));
  return sql`iif(block.ctime <> 0 AND block._id NOT IN (${selectOfAppointments()}), ${isWrittenWithin}, ${isOwnWithin})`;
}
