import { listSeriesDates } from "../../../../../shared/calendar/list-series-dates.ts";
import { type FoundEvent, findEvents } from "./events-of.ts";

const MOST_SERIES = 1000;
const COMES_AGAIN = { field: "metadata", operator: "contains", value: '"recurrence":"recurring"' };

/**
 * The event with which to begin reading a calendar: the first from today on. Where only series go on, such as birthdays,
 * it is the one that comes next; they stand by their first date. Nothing if all is past.
 */
export async function findNextEvent(database: string, calendarId: number): Promise<number | undefined> {
  const today = new Date().setHours(0, 0, 0, 0);
  const isAhead = { field: "startDate", operator: "gte", value: today };
  const { events } = await findEvents(database, calendarId, { filters: [isAhead], limit: 1 });
  if (events[0]) return events[0].id;
  const series = await findEvents(database, calendarId, { filters: [COMES_AGAIN], limit: MOST_SERIES });
  return findNextOfSeries(series.events, today)?.id;
}

function findNextOfSeries(series: readonly FoundEvent[], today: number): FoundEvent | undefined {
  const coming = series.flatMap((found) => {
    const { start, timeZone } = found.event;
    const date = start && listSeriesDates({ start, timeZone, rule: found.rule }, today).next().value;
    return date ? [{ found, date }] : [];
  });
  return coming.sort((one, other) => one.date.getTime() - other.date.getTime())[0]?.found;
}
