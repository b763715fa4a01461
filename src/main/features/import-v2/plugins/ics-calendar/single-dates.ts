import type { BlockMetadata } from "../../framework/block-metadata.ts";
import { type CalendarEvent, eachOnce, readDate } from "./calendar-records.ts";
import { normalizeIcsText } from "./ics-text.ts";

const DAY_MS = 24 * 60 * 60 * 1000;
const DAY_LENGTH = "2024-01-31".length;
/** Of a zone that only the calendar defines, its offset. */
const MARKED_OFFSET = /^\(([+-]\d\d:\d\d)\).*$/s;

/** Whether it is one date of a series that its file doesn't have, as in an invitation to a single meeting. */
export const isSingleDate = ({ uid, recurrenceid, rrule }: CalendarEvent): boolean =>
  Boolean(uid) && recurrenceid !== undefined && rrule === undefined;

/** The parser puts all such dates of a series into the first of them. */
export function splitSingleDates(event: CalendarEvent): CalendarEvent[] {
  if (!isSingleDate(event)) return [event];
  const { recurrences = {}, ...first } = event;
  const { method } = first;
  const others = Object.values(eachOnce(recurrences)).filter(
    (date) => replacedTime(date) !== replacedTime(first),
  );
  return [first, ...others.map((date) => ({ ...date, ...(method && { method }) }))];
}

/** When it would be without the change, by which it is the same date in each file. */
const replacedTime = ({ recurrenceid }: CalendarEvent): string | undefined =>
  readDate(recurrenceid)?.toISOString();

/** A single date has a name of its own, with the day that its calendar writes: "board::2024-03-08". */
export function nameSingleDate(event: CalendarEvent, seriesUid: string): string {
  const { recurrenceid } = event;
  const time = readDate(recurrenceid);
  if (!recurrenceid || !time) return `${seriesUid}::`;
  const zone = recurrenceid.dateOnly ? "UTC" : recurrenceid.tz?.replace(MARKED_OFFSET, "$1");
  return `${seriesUid}::${dayOf(time, zone)}`;
}

/** The same for an event of the vault that still bears the name of its series, as earlier versions gave it to one date. */
export function findOwnName(name: string, { original = {} }: BlockMetadata): string | undefined {
  const { uid, recurrenceid, rrule, datetype, timezone } = original;
  const own = normalizeIcsText(uid).trim();
  const time = new Date(typeof recurrenceid === "string" ? recurrenceid : Number.NaN);
  if (!own || rrule || Number.isNaN(time.getTime()) || (name !== own && !name.endsWith(`::${own}`)))
    return undefined;
  // They also stored a day as it began where the computer was.
  if (datetype === "date")
    return `${name}::${dayOf(new Date(Math.round(time.getTime() / DAY_MS) * DAY_MS), "UTC")}`;
  return `${name}::${dayOf(time, typeof timezone === "string" ? timezone : undefined)}`;
}

function dayOf(time: Date, timeZone: string | undefined): string {
  try {
    // Sweden writes days like this.
    return new Intl.DateTimeFormat("sv", { dateStyle: "short", timeZone }).format(time);
  } catch {
    return time.toISOString().slice(0, DAY_LENGTH);
  }
}
