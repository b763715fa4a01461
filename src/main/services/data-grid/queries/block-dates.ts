import { type RawBuilder, sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { toEpochMs } from "./to-epoch-ms.ts";
import { buildExpressionCondition, type MaybeCondition, type SqlCondition } from "./ui-filters.ts";

/** Dates by which blocks can be filtered and sorted although `block` has no column for them. */
const DATE_FIELDS = ["startDate", "endDate"];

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
  const condition = buildExpressionCondition(sql.ref("date_value"), { field, operator, value: time });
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
