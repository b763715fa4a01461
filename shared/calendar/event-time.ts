import { isDay, toLocalDayOfKnownTime } from "../reading/to-local-day.ts";

/**
 * When an event begins or ends here, by one of its dates and all of them. One that takes whole days is stored as these
 * begin in Greenwich. If only one date is such a moment, it is a time like any other.
 */
export function toEventTime(date: number, dates: Readonly<Record<string, number>>): number {
  return Object.values(dates).every(isDay) ? toLocalDayOfKnownTime(date) : date;
}
