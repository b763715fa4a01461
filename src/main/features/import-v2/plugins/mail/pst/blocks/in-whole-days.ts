import type { PstCalendarRecord } from "../pst-records.ts";

const HOUR_MS = 60 * 60 * 1000;
const DAY_MS = 24 * HOUR_MS;
/** Hardly anybody lives further east of Greenwich than New Zealand, or further west than Hawaii, which is 10 hours behind. */
const FARTHEST_EAST_MS = 13.5 * HOUR_MS;

/**
 * An appointment of whole days, from and to when these begin in Greenwich, like those of other calendars. The archive only
 * knows the moments at which they began where it was entered.
 */
export function inWholeDays(event: PstCalendarRecord): PstCalendarRecord {
  const { isAllDay, startTime, endTime } = event;
  const changedDates = event.changedDates.map((date) =>
    date.isAllDay ? { ...date, startTime: toDay(date.startTime) } : date,
  );
  return isAllDay
    ? { ...event, changedDates, startTime: toDay(startTime), endTime: toDay(endTime) }
    : { ...event, changedDates };
}

const toDay = (time: Date | null): Date | null =>
  time && new Date(Math.floor((time.getTime() + FARTHEST_EAST_MS) / DAY_MS) * DAY_MS);
