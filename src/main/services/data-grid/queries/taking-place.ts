import { sql } from "kysely";
import { z } from "zod";
import { readRule } from "../../../../../shared/calendar/calendar-event.ts";
import { readLastDay } from "../../../../../shared/calendar/describe-recurrence.ts";
import { findNextDate } from "../../../../../shared/calendar/next-date.ts";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildDateCondition, DATE_HERE, dateValueOf, isDateOf } from "./block-dates.ts";
import { readSummary } from "./read-summary.ts";
import { allOf, anyOf, isAmong, type MaybeCondition } from "./ui-filters.ts";

/** Finds appointments from one time up to another, also those that had begun before it or come again in it. */
export const TAKING_PLACE_FIELD = "takesPlace";

const PeriodSchema = z.tuple([z.number(), z.number()]);

interface Series {
  readonly _id: number;
  readonly start: number;
  readonly end: number | null;
  readonly original: string;
}

type Rule = ReturnType<typeof readRule>;

const HOUR_MS = 60 * 60 * 1000;
/** In a longer time, each day of a year comes. */
const YEAR_DAYS = 366;
const WEEKDAYS = ["SU", "MO", "TU", "WE", "TH", "FR", "SA"];

const SELECT_SERIES = sql<Series>`
  SELECT block._id, ${DATE_HERE} AS start, ${dateValueOf("endDate")} AS end, json_object(
    'rrule', json_extract(metadata, '$.original.rrule'),
    'timezone', json_extract(metadata, '$.original.timezone')) AS original
  FROM block_dates CROSS JOIN block ON block._id = block_dates.block
  WHERE ${isDateOf("startDate")} AND instr(metadata, '"recurrence":"recurring"') AND json_valid(metadata)`;

export function buildTakingPlaceCondition(db: QueryConnection, { value }: UiFilter): MaybeCondition {
  const [from, until] = PeriodSchema.parse(value);
  const series = readSummary(db, SELECT_SERIES.compile(db.compose));
  const comingAgain = series.filter((each) => mayComeWithin(each, from, until));
  return allOf([
    buildDateCondition({ field: "startDate", operator: "lt", value: until }),
    anyOf([
      buildDateCondition({ field: "startDate", operator: "gte", value: from }),
      buildDateCondition({ field: "endDate", operator: "gt", value: from }),
      isAmong(
        "block._id",
        comingAgain.map(({ _id }) => _id),
      ),
    ]),
  ]);
}

function mayComeWithin({ start, end, original }: Series, from: number, until: number): boolean {
  const first = new Date(start);
  const rule = readRule(parseRecord(original) ?? {});
  // What began before may go on. The hour is that by which days differ when clocks change.
  const earliest = from - Math.max((end ?? start) - start - HOUR_MS, 0);
  const date = findNextDate(beginPeriod(first, rule), rule, beginPeriod(new Date(earliest), rule).getTime());
  return date !== undefined && date.getTime() < until && hasNamedDay(first, rule, earliest, until);
}

/**
 * Most series come on the day on which they began. Others, such as those of each second Sunday in May, are only known to
 * come in a week, month or year, which then stands for its days.
 */
function beginPeriod(time: Date, rule: Rule): Date {
  const { FREQ, BYDAY, BYMONTH, WKST } = rule;
  const days = Object.keys(rule).filter((name) => name.startsWith("BY"));
  const hasOtherDays = days.some((name) => /[,-]/.test(String(rule[name])));
  if (!hasOtherDays && (FREQ === "WEEKLY" || BYDAY === undefined)) return time;
  const firstDay = WKST === "SU" ? 0 : 1;
  const day = FREQ === "WEEKLY" ? time.getDate() - ((time.getDay() + 7 - firstDay) % 7) : 1;
  const isOfYear = FREQ === "YEARLY" && !/^\d+$/.test(String(BYMONTH));
  return new Date(time.getFullYear(), isOfYear ? 0 : time.getMonth(), day);
}

/** Whether a rule names a day between two times. One that names none means all. */
function hasNamedDay(first: Date, rule: Rule, from: number, until: number): boolean {
  // Where its calendar lies, it was another day.
  if (!isNamed(first, rule)) return true;
  const end = Math.min(until, readLastDay(String(rule.UNTIL))?.setHours(24) ?? until);
  const day = new Date(from);
  day.setHours(first.getHours(), first.getMinutes());
  for (let days = 0; days < YEAR_DAYS; days += 1, day.setDate(day.getDate() + 1)) {
    if (day.getTime() >= end) return false;
    if (day.getTime() >= from && isNamed(day, rule)) return true;
  }
  return true;
}

function isNamed(day: Date, { BYMONTH, BYMONTHDAY, BYDAY }: Rule): boolean {
  const month = day.getMonth() + 1;
  const date = day.getDate();
  const fromEnd = new Date(day.getFullYear(), month, 0).getDate() - date + 1;
  const weekday = WEEKDAYS[day.getDay()]!;
  return (
    isAnyIn(BYMONTH, [`${month}`]) &&
    isAnyIn(BYMONTHDAY, [`${date}`, `-${fromEnd}`]) &&
    // "2TU" is the second Tuesday of a month, "-1TU" the last one.
    isAnyIn(BYDAY, [weekday, `${Math.ceil(date / 7)}${weekday}`, `-${Math.ceil(fromEnd / 7)}${weekday}`])
  );
}

const isAnyIn = (list: unknown, names: readonly string[]): boolean =>
  list === undefined ||
  String(list)
    .split(",")
    .some((name) => names.includes(name.replace("+", "")));
