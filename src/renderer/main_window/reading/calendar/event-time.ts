import type { CalendarEvent } from "../../../../../shared/calendar/calendar-event.ts";
import { CANCELLED, type EventTime } from "../../../../../shared/calendar/list-event-lines.ts";
import { formatClock, formatDay, formatMoment } from "../../formats/times.ts";

/** "3 March 2024 at 14:05 – 15:00", as the clock of this computer shows it. */
function writeEventTime({ start, end, isAllDay }: EventTime): string {
  if (!start) return "";
  if (isAllDay) {
    // The end is the first day after it.
    const last = end && new Date(end.getFullYear(), end.getMonth(), end.getDate() - 1);
    return last && last > start ? `${formatDay(start)} – ${formatDay(last)}` : formatDay(start);
  }
  if (!end || end <= start) return formatMoment(start);
  const isSameDay = start.toDateString() === end.toDateString();
  return `${formatMoment(start)} – ${isSameDay ? formatClock(end) : formatMoment(end)}`;
}

/** "Every week on Sunday · 3 March 2024 at 14:05 – 15:00 · Room 5", which lists show where other entries have their first words. */
export const writeWhenAndWhere = (event: CalendarEvent): string =>
  [event.isCancelled && CANCELLED, event.recurrence, writeEventTime(event), event.location]
    .filter(Boolean)
    .join(" · ");

/** "3 March 2024 at 14:05 · 10:00 in Europe/Berlin". Of the zone, there is nothing where the clocks there show the same. */
export const writeTimeWithZone = (time: EventTime): string =>
  [writeEventTime(time), writeTimeInZone(time)].filter(Boolean).join(" · ");

function writeTimeInZone({ start, isAllDay, timeZone }: EventTime): string {
  if (!start || isAllDay || !timeZone) return "";
  try {
    const clock = new Intl.DateTimeFormat(undefined, { timeStyle: "short", timeZone }).format(start);
    return clock === formatClock(start) ? "" : `${clock} in ${timeZone.replaceAll("_", " ")}`;
  } catch {
    // Calendars also have zones of their own.
    return "";
  }
}
