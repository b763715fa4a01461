/*
 * Turns a period into a condition on blocks, for appointments that overlap it. Stored start and
 * end dates are compared in SQL, which covers single appointments and the first date of a series.
 * Later dates are stored nowhere, so each series is read with its rule and its changes,
 * comesWithin works out whether one falls in the period, and the ids of those that pass join the
 * condition.
 */
import { sql } from "kysely";
import { z } from "zod";
import { readChanges, readLeftOut, readRule } from "../../../../../shared/calendar/calendar-event.ts";
import { listSeriesDates } from "../../../../../shared/calendar/list-series-dates.ts";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { toLocalDayOfKnownTime } from "../../../../../shared/reading/to-local-day.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildDateCondition, IS_WHOLE_DAY, isDateOf } from "./block-dates.ts";
import { remember } from "./read-summary.ts";
import { allOf, anyOf, isAmong, type MaybeCondition } from "./ui-filters.ts";

/** Finds appointments from one time up to another, also those that had begun before it or come again in it. */
export const TAKING_PLACE_FIELD = "takesPlace";

const PeriodSchema = z.tuple([z.number(), z.number()]);

interface Series {
  readonly _id: number;
  /** Of its first date, as they are stored. */
  readonly start: number;
  readonly end: number | null;
  readonly isAllDay: number;
  readonly original: string;
}

const HOUR_MS = 60 * 60 * 1000;

// Of changed dates, only the times are read: some have long descriptions.
const SELECT_SERIES = sql<Series>`
  SELECT block._id, date_value AS start, ${IS_WHOLE_DAY} AS isAllDay,
    (SELECT date_value FROM block_dates WHERE block = block._id AND ${isDateOf("endDate")}) AS end,
    json_object(
      'rrule', metadata -> '$.original.rrule',
      'timezone', metadata -> '$.original.timezone',
      'exdate', metadata -> '$.original.exdate',
      'recurrences', json((
        SELECT json_group_object(key, json_object(
          'recurrenceid', value -> '$.recurrenceid', 'status', value -> '$.status',
          'datetype', value -> '$.datetype', 'start', value -> '$.start', 'end', value -> '$.end'))
        FROM json_each(metadata, '$.original.recurrences') AS changed WHERE changed.type = 'object'))) AS original
  FROM block_dates CROSS JOIN block ON block._id = block_dates.block
  WHERE ${isDateOf("startDate")} AND instr(metadata, '"recurrence":"recurring"') AND json_valid(metadata)`;

export function buildTakingPlaceCondition(db: QueryConnection, { value }: UiFilter): MaybeCondition {
  const [from, until] = PeriodSchema.parse(value);
  // The period is no part of this SQL: a series that began decades ago may still have a date in
  // it, so all are read.
  const query = SELECT_SERIES.compile(db.compose);
  // The times are added only to what remember is given, so that results for different periods are
  // told apart. The query that runs does not take them.
  const comingAgain = remember(db, { ...query, parameters: [...query.parameters, from, until] }, () =>
    db.all(query).flatMap((series) => (comesWithin(series, from, until) ? series._id : [])),
  );
  // An appointment that ends just when the period begins is not in it. One without an end is found
  // by its start alone.
  return anyOf([
    allOf([
      buildDateCondition({ field: "startDate", operator: "lt", value: until }),
      anyOf([
        buildDateCondition({ field: "startDate", operator: "gte", value: from }),
        buildDateCondition({ field: "endDate", operator: "gt", value: from }),
      ]),
    ]),
    isAmong("block._id", comingAgain),
  ]);
}

/**
 * Changed dates are looked at first, as they may lie where the rule has none.
 */
function comesWithin(series: Series, from: number, until: number): boolean {
  const isAllDay = series.isAllDay === 1;
  const original = parseRecord(series.original) ?? {};
  const changes = readChanges(original);
  const isChangedToIt = changes.some(({ isCancelled, start, end }) => {
    const begins = Number(start);
    return start && !isCancelled && begins < until && (begins >= from || Number(end ?? start) > from);
  });
  if (isChangedToIt) return true;
  // Cancelled dates count here, too: the rule still yields their planned days, which must not be
  // found.
  const replaced = changes.flatMap(({ plannedStart }) => plannedStart ?? []);
  const missing = new Set([...readLeftOut(original, isAllDay), ...replaced].map((day) => day.toDateString()));
  const toTimeHere = (time: number) => (isAllDay ? toLocalDayOfKnownTime(time) : time);
  const start = toTimeHere(series.start);
  // By an hour, days differ when clocks change.
  const lasts = toTimeHere(series.end ?? series.start) - start - (isAllDay ? HOUR_MS : 0);
  // A lesson from 16:00 to 17:00 lasts an hour. For a period from 17:00, the search starts a
  // millisecond after 16:00 and misses it, as it should. Without an end, nothing is subtracted.
  const dates = { start: new Date(start), timeZone: original.timezone, rule: readRule(original) };
  // What began before may go on.
  for (const date of listSeriesDates(dates, from - Math.max(lasts - 1, 0), until)) {
    if (!missing.has(date.toDateString())) return true;
  }
  return false;
}
