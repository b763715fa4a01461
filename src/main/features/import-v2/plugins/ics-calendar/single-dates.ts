import { type PlainRecord, recordOf } from "../../../../../../shared/values.ts";
import { type CalendarEvent, eachOnce, readDate } from "./calendar-records.ts";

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
export const replacedTime = ({ recurrenceid }: CalendarEvent): string | undefined =>
  readDate(recurrenceid)?.toISOString();

/** The same of an event in the vault. Earlier versions kept all dates of a missing series in the first of them. */
export function listReplacedTimes({ recurrenceid, recurrences }: PlainRecord = {}): unknown[] {
  if (recurrenceid === undefined) return [];
  return [recurrenceid, ...Object.values(recordOf(recurrences)).map((date) => recordOf(date).recurrenceid)];
}

/** The day of that as the calendar writes it, such as "2024-03-08". */
export function replacedDay(event: CalendarEvent): string {
  const time = replacedTime(event) ?? "";
  const { recurrenceid } = event;
  if (!recurrenceid || !time || recurrenceid.dateOnly) return time.slice(0, DAY_LENGTH);
  const timeZone = recurrenceid.tz?.replace(MARKED_OFFSET, "$1");
  try {
    // Sweden writes days like this.
    return new Intl.DateTimeFormat("sv", { dateStyle: "short", timeZone }).format(recurrenceid);
  } catch {
    return time.slice(0, DAY_LENGTH);
  }
}
