import { createRequire } from "node:module";
import type { Root } from "hast";
import type { CalendarEvent } from "../../../shared/calendar/calendar-event.ts";
import { type EventLine, listEventLines, type WriteTime } from "../../../shared/calendar/list-event-lines.ts";
import { writeEventLines } from "../../../shared/calendar/write-event-lines.ts";

const load = createRequire(import.meta.url);

const DAY = { weekday: "short", day: "numeric", month: "long", year: "numeric" } as const;

/** The names of the lines that say when and where it is. */
const BRIEF_LINES: readonly string[] = ["", "When", "Repeats", "Not on", "Where", "Changed once"];

interface Form {
  /** Instead of the one in which the event was planned. */
  readonly timeZone?: string;
  /** Without what somebody wrote about it, and who comes. */
  readonly isBrief?: boolean;
}

/** All that a calendar tells besides the title, line by line. */
export function describeEvent(event: CalendarEvent, { timeZone, isBrief = false }: Form = {}): string[] {
  const lines = listEventLines(event, createTimeWriter(timeZone));
  return writeEventLines(isBrief ? lines.flatMap(toBriefLine) : lines, parsePage);
}

const toBriefLine = ({ name, text }: EventLine): EventLine | [] =>
  text && BRIEF_LINES.includes(name) ? { name, text } : [];

/** Keeps its formats: they are slow to make, and a series may have thousands of changed dates. */
function createTimeWriter(givenZone?: string): WriteTime {
  const formats = new Map<string, ReturnType<typeof createFormats>>();
  return ({ start, end, isAllDay, timeZone }) => {
    if (!start) return "";
    const name = givenZone ?? timeZone;
    const format = formats.get(name) ?? createFormats(name);
    formats.set(name, format);
    const { zone, day, moment } = format;
    if (!isAllDay) return `${moment.formatRange(start, end && end > start ? end : start)} (${zone})`;
    // The end is the first day after it.
    const last = end && new Date(end.getFullYear(), end.getMonth(), end.getDate() - 1);
    return day.formatRange(start, last && last > start ? last : start);
  };
}

function createFormats(timeZone: string) {
  // Without one, it is a time for whoever reads it.
  const zone = isTimeZone(timeZone) ? timeZone : new Intl.DateTimeFormat().resolvedOptions().timeZone;
  const clock = { hour: "2-digit", minute: "2-digit" } as const;
  return {
    zone,
    day: new Intl.DateTimeFormat("en-GB", { ...DAY, timeZone: zone }),
    moment: new Intl.DateTimeFormat("en-GB", { ...DAY, ...clock, timeZone: zone }),
  };
}

/** Calendars also have zones of their own. */
function isTimeZone(name: string): boolean {
  try {
    return name !== "" && new Intl.DateTimeFormat("en", { timeZone: name }) !== undefined;
  } catch {
    return false;
  }
}

/** Loaded with the first description that needs it: every thread of every export would otherwise keep this large package. */
function parsePage(html: string): Root {
  const { fromHtml } = load("hast-util-from-html") as typeof import("hast-util-from-html");
  return fromHtml(html, { fragment: true });
}
