import { type RawBuilder, sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { isTimeColumn } from "./block-entity.ts";
import { allOf, buildExpressionCondition, type MaybeCondition, type SqlCondition } from "./ui-filters.ts";

export interface TimeFilter extends UiFilter {
  /** The same date and clock time in Greenwich. Without it, the value is a time here. */
  readonly inGreenwich?: number | undefined;
}

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
/** Where a range ends that holds all that one of these asks for, whichever of two times it means. */
const ENDS = { gt: Math.min, gte: Math.min, lt: Math.max, lte: Math.max };

/**
 * Whether a block has the time that a filter asks for. What has none is stored with 0: it is neither before nor after
 * anything, and its time is missing. Some sources know only a day, which is stored as it begins in Greenwich, and asked
 * for as it begins here. None for filters by anything else.
 */
export function buildTimeCondition(filter: TimeFilter): MaybeCondition {
  return isTimeColumn(filter.field) ? compareTime(sql.ref(`block.${filter.field}`), filter) : undefined;
}

/** Whether the block has no time in this column. */
export function isUntimed(column: string): SqlCondition {
  return sql`${sql.ref(`block.${column}`)} = 0`;
}

/** SQL for the time in this column of a block, or null. */
export const timeOrNull = (column: string): string => `nullif(block.${column}, 0)`;

function compareTime(time: RawBuilder<number>, filter: TimeFilter): MaybeCondition {
  const { field, operator, value } = filter;
  if (operator === "isNull") return sql`${time} = 0`;
  if (operator === "between" && Array.isArray(value) && value.length === 2) {
    const [start, end] = value;
    return allOf([
      compareTime(time, { field, operator: "gte", value: start }),
      compareTime(time, { field, operator: "lte", value: end }),
    ]);
  }
  const passes = isOrder(operator)
    ? compareInOrder(time, operator, filter)
    : buildExpressionCondition(time, filter);
  return passes && sql`(${passes} AND ${time} <> 0)`;
}

function compareInOrder(
  time: RawBuilder<number>,
  operator: keyof typeof ENDS,
  filter: TimeFilter,
): MaybeCondition {
  const { field, value } = filter;
  const compare = (other: unknown) => buildExpressionCondition(time, { field, operator, value: other });
  if (typeof value !== "number") return compare(value);
  const inGreenwich = filter.inGreenwich ?? value - new Date(value).getTimezoneOffset() * MINUTE_MS;
  // An index finds the range.
  const isInRange = compare(ENDS[operator](value, inGreenwich));
  return sql`${isInRange} AND iif(${time} % ${sql.lit(DAY_MS)} = 0, ${compare(inGreenwich)}, ${compare(value)})`;
}

const isOrder = (operator: string): operator is keyof typeof ENDS => Object.hasOwn(ENDS, operator);
