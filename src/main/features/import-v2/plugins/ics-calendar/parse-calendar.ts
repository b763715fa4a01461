import ical from "node-ical";
import type { PlainRecord } from "../../../../libs/parse-record.ts";
import { type CalendarEvent, isComponent, readDate } from "./calendar-records.ts";

export interface ParsedCalendar {
  /** By their start. */
  readonly events: readonly CalendarEvent[];
  /** The properties of the calendar itself. */
  readonly calendarComponent: PlainRecord | undefined;
  /** Tasks, time zones and the like. */
  readonly otherComponents: readonly PlainRecord[];
}

export function parseCalendar(text: string): ParsedCalendar {
  const components = Object.values<unknown>(ical.sync.parseICS(text)).filter(isComponent);
  const events = components.filter(({ type }) => type === "VEVENT") as CalendarEvent[];
  const calendarComponent = components.findLast(({ type }) => type === "VCALENDAR");
  // Neither does the parser find one in a file that breaks off.
  if (!calendarComponent && events.length === 0) throw new Error("It holds no calendar");
  return {
    events: events.toSorted((one, other) => startOf(one) - startOf(other)),
    calendarComponent,
    otherComponents: components.filter(({ type }) => type !== "VEVENT" && type !== "VCALENDAR"),
  };
}

const startOf = ({ start }: CalendarEvent): number => readDate(start)?.getTime() ?? 0;
