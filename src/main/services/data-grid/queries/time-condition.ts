import { sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { isTimeColumn } from "./block-entity.ts";
import { buildExpressionCondition, type MaybeCondition } from "./ui-filters.ts";

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
/** Where a range ends that holds all that one of these asks for, whichever of two times it means. */
const ENDS = { gt: Math.min, gte: Math.min, lt: Math.max, lte: Math.max };

/**
 * Whether a block was written before or after a time. Some sources know only a day, which is stored as it begins in
 * Greenwich, and asked for as it begins here. None for any other filter.
 */
export function buildTimeCondition({ field, operator, value: time }: UiFilter): MaybeCondition {
  if (!isTimeColumn(field) || !isOrder(operator) || typeof time !== "number") return undefined;
  const column = sql.ref(`block.${field}`);
  const compare = (value: number) => buildExpressionCondition(column, { field, operator, value });
  const inGreenwich = time - new Date(time).getTimezoneOffset() * MINUTE_MS;
  // What has no date is stored with the beginning of all time.
  const isDay = sql`${column} <> 0 AND ${column} % ${sql.lit(DAY_MS)} = 0`;
  // An index finds the range.
  return sql`(${compare(ENDS[operator](time, inGreenwich))} AND iif(${isDay}, ${compare(inGreenwich)}, ${compare(time)}))`;
}

const isOrder = (operator: string): operator is keyof typeof ENDS => Object.hasOwn(ENDS, operator);
