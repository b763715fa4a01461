import { sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { isDateOf } from "../../data-grid/queries/block-dates.ts";
import {
  buildOwnTimeCondition,
  isTimeBound,
  OWN_TIME,
  type TimeBound,
} from "../../data-grid/queries/time-condition.ts";
import { allOf, anyOf, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";

/** What only has a day may be compared with another time of it. */
const DAY_MS = 24 * 60 * 60 * 1000;

const OF_APPOINTMENTS = sql`
  SELECT block_entry.block FROM block_dates CROSS JOIN block_entry ON block_entry.entry = block_dates.block
  WHERE ${isDateOf("startDate")}`;

/**
 * Takes the bounds of blocks' own times out of the filters. To look these times up takes long for a whole vault: here it is
 * done once for all bounds, and only for what indexes find.
 */
export function takeOwnTime(filters: readonly UiFilter[]): {
  readonly others: readonly UiFilter[];
  readonly isInTime: MaybeCondition;
} {
  const isOfOwnTime = (filter: UiFilter): filter is TimeBound =>
    filter.field === OWN_TIME && isTimeBound(filter);
  const bounds = filters.filter(isOfOwnTime);
  if (bounds.length === 0) return { others: filters, isInTime: undefined };
  return {
    others: filters.filter((filter) => !isOfOwnTime(filter)),
    isInTime: allOf([mayPass(bounds), buildOwnTimeCondition(bounds)]),
  };
}

/** A block's own time is nearly always its `ctime`. */
function mayPass(bounds: readonly TimeBound[]): MaybeCondition {
  const isWrittenThen = bounds.map(({ operator, value }) =>
    operator === "gte"
      ? sql<never>`block.ctime >= ${value - DAY_MS}`
      : sql<never>`block.ctime <= ${value + DAY_MS}`,
  );
  return anyOf([allOf(isWrittenThen), sql`block.ctime = 0`, sql`block._id IN (${OF_APPOINTMENTS})`]);
}
