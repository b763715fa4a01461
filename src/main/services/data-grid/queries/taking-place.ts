import { sql } from "kysely";
import { z } from "zod";
import { readRule } from "../../../../../shared/calendar/calendar-event.ts";
import { findNextDate } from "../../../../../shared/calendar/next-date.ts";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildDateCondition, DATE_HERE, isDateOf } from "./block-dates.ts";
import { readSummary } from "./read-summary.ts";
import { allOf, anyOf, isAmong, type MaybeCondition } from "./ui-filters.ts";

/** Finds appointments from one time up to another, also those that had begun before it or come again in it. */
export const TAKING_PLACE_FIELD = "takesPlace";

const PeriodSchema = z.tuple([z.number(), z.number()]);

interface Series {
  readonly _id: number;
  readonly start: number;
  readonly original: string;
}

type Rule = ReturnType<typeof readRule>;

const SELECT_SERIES = sql<Series>`
  SELECT block._id, ${DATE_HERE} AS start, json_object(
    'rrule', json_extract(metadata, '$.original.rrule'),
    'timezone', json_extract(metadata, '$.original.timezone')) AS original
  FROM block_dates CROSS JOIN block ON block._id = block_dates.block
  WHERE ${isDateOf("startDate")} AND instr(metadata, '"recurrence":"recurring"') AND json_valid(metadata)`;

export function buildTakingPlaceCondition(db: QueryConnection, { value }: UiFilter): MaybeCondition {
  const [from, until] = PeriodSchema.parse(value);
  const series = readSummary(db, SELECT_SERIES.compile(db.compose));
  const comingAgain = series.filter(({ start, original }) =>
    mayComeWithin(new Date(start), readRule(parseRecord(original) ?? {}), from, until),
  );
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

function mayComeWithin(start: Date, rule: Rule, from: number, until: number): boolean {
  const date = findNextDate(beginPeriod(start, rule), rule, beginPeriod(new Date(from), rule).getTime());
  return date !== undefined && date.getTime() < until;
}

/**
 * Most series come on the day on which they began. Others, such as those of each second Sunday in May, are only known to
 * come in a week, month or year, which then stands for its days.
 */
function beginPeriod(time: Date, rule: Rule): Date {
  const { FREQ, BYDAY, BYMONTH } = rule;
  const days = Object.keys(rule).filter((name) => name.startsWith("BY"));
  const hasOtherDays = days.some((name) => /[,-]/.test(String(rule[name])));
  if (!hasOtherDays && (FREQ === "WEEKLY" || BYDAY === undefined)) return time;
  const day = FREQ === "WEEKLY" ? time.getDate() - ((time.getDay() + 6) % 7) : 1;
  const isOfYear = FREQ === "YEARLY" && !/^\d+$/.test(String(BYMONTH));
  return new Date(time.getFullYear(), isOfYear ? 0 : time.getMonth(), day);
}
