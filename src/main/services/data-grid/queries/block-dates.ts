import { type RawBuilder, sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { toEpochMs } from "./to-epoch-ms.ts";
import { buildExpressionCondition, type MaybeCondition, type SqlCondition } from "./ui-filters.ts";

/** Dates by which blocks can be filtered and sorted although `block` has no column for them. */
const DATE_FIELDS = ["startDate", "endDate"];

const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * Whether the block of a row of `block_dates` knows only days. An appointment that only seems to take whole days has a start
 * with a millisecond more.
 */
export const IS_WHOLE_DAY = sql<boolean>`(NOT EXISTS (
    SELECT 1 FROM block_dates AS own WHERE own.block = block_dates.block AND own.date_value % ${sql.lit(DAY_MS)} <> 0)
  AND coalesce((SELECT start % ${sql.lit(DAY_MS)} = 0 OR start = 1 FROM block_entry WHERE block = block_dates.block), true))`;

/** The value of a row of `block_dates`, as `toEventTime` gives it. */
export const DATE_HERE = sql<number>`iif(date_value % ${sql.lit(DAY_MS)} = 0 AND ${IS_WHOLE_DAY},
  unixepoch(date_value / 1000, 'unixepoch', 'utc') * 1000, date_value)`;

export function isDateField(field: string): boolean {
  return DATE_FIELDS.includes(field);
}

/** The block's date, or null. */
export function dateValueOf(field: string): RawBuilder<number | null> {
  return sql`(SELECT ${DATE_HERE} FROM block_dates WHERE block = block._id AND ${isDateOf(field)})`;
}

/** Starts from the dates rather than from the blocks: few blocks have any. */
export function buildDateCondition({ field, operator, value }: UiFilter): MaybeCondition {
  if (operator === "isNull") {
    return sql`NOT EXISTS (SELECT 1 FROM block_dates WHERE block_dates.block = block._id AND ${isDateOf(field)})`;
  }
  const time = Array.isArray(value) ? value.map(toTime) : toTime(value);
  const condition = buildExpressionCondition(DATE_HERE, { field, operator, value: time });
  return condition && sql`block._id IN (${datedBlocks(field)} AND ${condition})`;
}

function datedBlocks(field: string): RawBuilder<unknown> {
  return sql`SELECT block_dates.block FROM block_dates WHERE ${isDateOf(field)}`;
}

/** Whether the row of `block_dates` holds this date. */
export function isDateOf(field: string): SqlCondition {
  return sql`block_dates.type = (SELECT _id FROM block_date_types WHERE block_date_types.type = ${field})`;
}

function toTime(value: unknown): unknown {
  return toEpochMs(value) ?? value;
}
