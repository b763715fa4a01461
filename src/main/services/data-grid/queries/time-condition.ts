import { type RawBuilder, sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { ownTime } from "../../../database/vault/schema/own-time.ts";
import { isTimeColumn } from "./block-entity.ts";
import { allOf, buildExpressionCondition, type MaybeCondition, type SqlCondition } from "./ui-filters.ts";

export interface TimeFilter extends UiFilter {
  /** The same date and clock time in Greenwich. Without it, the value is a time here. */
  readonly inGreenwich?: number | undefined;
}

/** From when or until when something has to be. */
export interface TimeBound extends TimeFilter {
  readonly operator: "gte" | "lte";
  readonly value: number;
}

/** The field of the time that stands beside an entry, which its parts have too. No column holds it. */
export const OWN_TIME = "time";

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
const COMPARISONS = {
  gte: (time: number, other: number) => time >= other,
  lte: (time: number, other: number) => time <= other,
};
/** Where a range ends that holds all that one of these asks for, whichever of two times it means. */
const ENDS = { gt: Math.min, gte: Math.min, lt: Math.max, lte: Math.max };

/**
 * Whether a block has the time that a filter asks for. What has none is stored with 0: it is neither before nor after
 * anything, and its time is missing. Some sources know only a day, which is stored as it begins in Greenwich, and asked
 * for as it begins here. None for filters by anything else.
 */
export function buildTimeCondition(filter: TimeFilter): MaybeCondition {
  const { field, operator } = filter;
  if (!isTimeField(field)) return undefined;
  if (operator === "isNull") return isUntimed(field);
  if (field === OWN_TIME) return buildOwnTimeCondition([filter]);
  return compareTime(sql.ref(`block.${field}`), filter);
}

/** The same for several filters by a block's own time, which is looked up once for all. */
export function buildOwnTimeCondition(filters: readonly TimeFilter[]): MaybeCondition {
  const passes = allOf(filters.map((filter) => compareTime(sql.ref("own.time"), filter)));
  // Without the limit, SQLite would look it up anew for each comparison.
  const own = sql`SELECT ${sql.raw(ownTime("block"))} AS time LIMIT 1`;
  return passes && sql`EXISTS (SELECT 1 FROM (${own}) AS own WHERE ${passes})`;
}

/**
 * A bound as a text in ISO 8601 says it. What only has a day is compared with the date in the text, wherever its reader
 * lives. A text that only names a day means all of it, here.
 */
export function readTimeBound(field: string, operator: TimeBound["operator"], text: string): TimeBound {
  const isDay = /^\d{4}-\d\d-\d\d$/.test(text);
  const time = isDay ? `${text}T${operator === "gte" ? "00:00" : "23:59:59.999"}` : text;
  const clockTime = Date.parse(`${time.replace(/(?:Z|[+-]\d\d:?\d\d)$/i, "")}Z`);
  // Whoever asks in the afternoon what comes next means the birthday of that day, too.
  const inGreenwich = operator === "gte" ? Math.floor(clockTime / DAY_MS) * DAY_MS : clockTime;
  return { field, operator, value: Date.parse(time), inGreenwich };
}

export function isTimeBound(filter: UiFilter): filter is TimeBound {
  const { field, operator, value } = filter;
  return isTimeField(field) && (operator === "gte" || operator === "lte") && typeof value === "number";
}

/** Whether such a filter lets a time pass that is known already. */
export function passesTime(time: number, { operator, value, inGreenwich }: TimeBound): boolean {
  const isDay = time % DAY_MS === 0;
  return time !== 0 && COMPARISONS[operator](time, isDay ? (inGreenwich ?? toGreenwich(value)) : value);
}

export function isTimeField(field: string): boolean {
  return isTimeColumn(field) || field === OWN_TIME;
}

/** Whether a block has no such time. */
export function isUntimed(field: string): SqlCondition {
  // An index finds most of them.
  if (field === OWN_TIME) return sql`(block.ctime = 0 AND ${sql.raw(ownTime("block"))} = 0)`;
  return sql`${sql.ref(`block.${field}`)} = 0`;
}

/** SQL for such a time of a block, or null. */
export function timeOrNull(field: string): string {
  return `nullif(${field === OWN_TIME ? ownTime("block") : `block.${field}`}, 0)`;
}

/** SQL for the time that stands beside a block, or null. A day begins where its reader lives. */
export const OWN_TIME_HERE = sql<number | null>`(
  SELECT iif(time % ${sql.lit(DAY_MS)} = 0, unixepoch(time / 1000, 'unixepoch', 'utc') * 1000, time)
  FROM (SELECT ${sql.raw(timeOrNull(OWN_TIME))} AS time LIMIT 1))`;

function compareTime(time: RawBuilder<number>, filter: TimeFilter): MaybeCondition {
  const { field, operator, value } = filter;
  const compare = (other: unknown) => buildExpressionCondition(time, { field, operator, value: other });
  const range = readRange(filter);
  // An index finds the range.
  const passes = range
    ? sql`${compare(range.whole)} AND iif(${time} % ${sql.lit(DAY_MS)} = 0, ${compare(range.ofDays)}, ${compare(value)})`
    : compare(value);
  return passes && sql`(${passes} AND ${time} <> 0)`;
}

/** What days have to be compared with, and the range that holds these and all other times. */
function readRange({ operator, value, inGreenwich }: TimeFilter) {
  if (operator === "between" && isPair(value)) {
    const [start, end] = value;
    const ofDays = [toGreenwich(start), toGreenwich(end)] as const;
    return { ofDays, whole: [Math.min(start, ofDays[0]), Math.max(end, ofDays[1])] };
  }
  if (!isOrder(operator) || typeof value !== "number") return undefined;
  const ofDays = inGreenwich ?? toGreenwich(value);
  return { ofDays, whole: ENDS[operator](value, ofDays) };
}

/** The same date and clock time there as here. A time that no calendar reaches stands for all times before it. */
const toGreenwich = (time: number): number => time - (new Date(time).getTimezoneOffset() || 0) * MINUTE_MS;

const isOrder = (operator: string): operator is keyof typeof ENDS => Object.hasOwn(ENDS, operator);

const isPair = (value: unknown): value is readonly [number, number] =>
  Array.isArray(value) && value.length === 2 && value.every((each) => typeof each === "number");
