import type { AttachedPage, CalendarEvent, ChangedDate } from "./calendar-event.ts";
import { findDifferences } from "./find-differences.ts";

export type EventTime = Pick<CalendarEvent, "start" | "end" | "isAllDay" | "timeZone">;
export type WriteTime = (time: EventTime) => string;

/** What stands below the title of an event. */
export interface EventLine {
  /** What it tells, such as "Where". Empty where the text needs no name. */
  readonly name: string;
  readonly text: string;
  /** To which the text leads. */
  readonly address?: string;
  /** What somebody wrote about it, for `readDescription`. It stands below the text. */
  readonly description?: string;
}

export const CANCELLED = "Cancelled";

/** All that a calendar tells of an event besides its title. Each reader has its own way to write a time. */
export function listEventLines(event: CalendarEvent, writeTime: WriteTime): EventLine[] {
  const { location, organizer, guests, address, attachedPages, folder, description } = event;
  const lines: readonly EventLine[] = [
    { name: "", text: event.isCancelled ? CANCELLED : "" },
    { name: "When", text: writeTime(event) },
    { name: "Repeats", text: event.recurrence },
    { name: "Not on", text: listMissingDays(event, writeTime).join("; ") },
    { name: "Where", text: location },
    { name: "Invited by", text: organizer },
    { name: "Guests", text: guests.join(", ") },
    { name: "Link", text: address, address },
    { name: "Folder", text: folder },
    ...attachedPages.map((page) => writePage("Attached", page)),
    { name: "", text: "", description },
    ...listChanges(event, writeTime),
  ];
  return lines.filter((line) => line.text || line.description);
}

const writePage = (name: string, page: AttachedPage): EventLine => ({
  name,
  text: page.name || page.address,
  address: page.address,
});

/** Days of a series on which it isn't. What moved to another day is told as changed, too. */
function listMissingDays({ leftOut, changes, timeZone }: CalendarEvent, writeTime: WriteTime): string[] {
  const writeDay = (start: Date | null) => writeTime({ start, end: null, isAllDay: true, timeZone });
  const gone = changes.flatMap(({ isCancelled, start, plannedStart }) =>
    plannedStart && (isCancelled || writeDay(start) !== writeDay(plannedStart)) ? plannedStart : [],
  );
  const dates = [...leftOut, ...gone].sort((one, other) => one.getTime() - other.getTime());
  return [...new Set(dates.map(writeDay))];
}

const listChanges = (series: CalendarEvent, writeTime: WriteTime): EventLine[] =>
  series.changes
    .filter(({ isCancelled }) => !isCancelled)
    .flatMap((changed) => {
      const { facts, pages, description } = findDifferences(changed, series);
      // Many calendars also keep a date to which somebody has only replied.
      const isUsual = facts.length + pages.length === 0 && !description;
      if (isUsual && hasPlannedTime(changed, series)) return [];
      const text = [writeTime(changed), ...facts].filter(Boolean).join(", ");
      const lines = [{ name: "Changed once", text }, ...pages.map((page) => writePage("Link", page))];
      return lines.with(-1, { ...lines.at(-1)!, description });
    });

const hasPlannedTime = (changed: ChangedDate, series: CalendarEvent): boolean =>
  changed.start?.getTime() === changed.plannedStart?.getTime() && lengthOf(changed) === lengthOf(series);

const lengthOf = ({ start, end }: EventTime): number => Number(end ?? start) - Number(start);
