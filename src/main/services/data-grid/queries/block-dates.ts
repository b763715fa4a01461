import { type RawBuilder, sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { toEpochMs } from "./to-epoch-ms.ts";
import { buildExpressionCondition, type MaybeCondition, type SqlCondition } from "./ui-filters.ts";

/** Dates by which blocks can be filtered and sorted although `block` has no column for them. */
const DATE_FIELDS = ["startDate", "endDate"];

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
/** Where a range ends that holds all that one of these asks for, whichever of two times it means. */
const ENDS = { gt: Math.min, gte: Math.min, lt: Math.max, lte: Math.max };

export function isDateField(field: string): boolean {
  return DATE_FIELDS.includes(field);
}

/** The block's date, or null. */
export function dateValueOf(field: string): RawBuilder<number | null> {
  return sql`(SELECT date_value FROM block_dates WHERE block = block._id AND ${isDateOf(field)})`;
}

/** Starts from the dates rather than from the blocks: few blocks have any. */
export function buildDateCondition({ field, operator, value }: UiFilter): MaybeCondition {
  if (operator === "isNull") {
    return sql`NOT EXISTS (SELECT 1 FROM block_dates WHERE block_dates.block = block._id AND ${isDateOf(field)})`;
  }
  const time = Array.isArray(value) ? value.map(toTime) : toTime(value);
  const condition = isTime(time) && isOrder(operator) ? compareTime(operator, time) : compare(operator, time);
  return condition && sql`block._id IN (${datedBlocks(field)} AND ${condition})`;
}

const isTime = (value: unknown): value is number => typeof value === "number";
const isOrder = (operator: string): operator is keyof typeof ENDS => Object.hasOwn(ENDS, operator);

const compare = (operator: UiFilter["operator"], value: unknown): MaybeCondition =>
  buildExpressionCondition(sql.ref("date_value"), { field: "date_value", operator, value });

/** An event may take a whole day. That is stored as it begins in Greenwich, and asked for as it begins here. */
function compareTime(operator: keyof typeof ENDS, time: number): MaybeCondition {
  const inGreenwich = time - new Date(time).getTimezoneOffset() * MINUTE_MS;
  const range = compare(operator, ENDS[operator](time, inGreenwich));
  const isDay = sql`date_value <> 0 AND date_value % ${sql.lit(DAY_MS)} = 0`;
  return sql`${range} AND iif(${isDay}, ${compare(operator, inGreenwich)}, ${compare(operator, time)})`;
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
