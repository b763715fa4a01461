import ical from "node-ical";
import { messageOf } from "../../../../libs/message-of.ts";
import type { PlainRecord } from "../../../../libs/parse-record.ts";
import { normalizeLineEndings } from "../../shared/normalize-line-endings.ts";
import { type CalendarEvent, isComponent, readDate } from "./calendar-records.ts";
import { divideCalendar } from "./divide-calendar.ts";

export interface ParsedCalendar {
  /** By their start. */
  readonly events: readonly CalendarEvent[];
  /** The properties of the calendar itself. */
  readonly calendarComponent: PlainRecord | undefined;
  /** Tasks, time zones and the like. */
  readonly otherComponents: readonly PlainRecord[];
  readonly unreadEvents: readonly UnreadEvent[];
  /** There may have been further events. */
  readonly isCutOff: boolean;
}

export interface UnreadEvent {
  /** Empty when it has none. */
  readonly uid: string;
  readonly error: string;
}

interface UnreadComponent {
  readonly text: string;
  readonly error: string;
}

/** The parser alone would give up a file for one event, and keep only the last of several calendars. */
export function parseCalendar(text: string): ParsedCalendar {
  const divided = divideCalendar(escapeSeparators(normalizeLineEndings(text)));
  const { records, refused } = parseReadable(divided.components, (components) =>
    ical.sync.parseICS(["BEGIN:VCALENDAR", divided.properties, ...components, "END:VCALENDAR"].join("\n")),
  );
  const components = Object.values(records).filter(isComponent);
  const events = components.filter(({ type }) => type === "VEVENT") as CalendarEvent[];
  const unfinished = divided.unfinished.map((text) => ({ text, error: "It breaks off" }));
  const unreadEvents = [...refused, ...unfinished].filter(isEvent).map(describeUnread);
  if (events.length === 0 && (divided.isCutOff || unreadEvents.length > 0)) {
    throw new Error(unreadEvents[0]?.error ?? "It holds no calendar");
  }
  return {
    events: events.toSorted((one, other) => startOf(one) - startOf(other)),
    calendarComponent: components.findLast(({ type }) => type === "VCALENDAR"),
    otherComponents: components.filter(({ type }) => type !== "VEVENT" && type !== "VCALENDAR"),
    ...{ unreadEvents, isCutOff: divided.isCutOff },
  };
}

/** For the parser, a line with one of these is none. Texts that were copied from elsewhere hold them. */
const escapeSeparators = (text: string): string => text.replace(/[\u2028\u2029]/g, "\\n");

function parseReadable(components: readonly string[], parse: (components: readonly string[]) => PlainRecord) {
  const refused: UnreadComponent[] = [];
  try {
    return { records: parse(components), refused };
  } catch {
    const findError = (text: string): string | undefined => {
      try {
        parse([text]);
        return undefined;
      } catch (error) {
        return messageOf(error);
      }
    };
    const readable = components.flatMap((text) => {
      const error = findError(text);
      if (error === undefined) return text;
      const mended = keepFirstDates(text);
      if (findError(mended) === undefined) return mended;
      refused.push({ text, error });
      return [];
    });
    return { records: parse(readable), refused };
  }
}

/** Some events have two starts. */
function keepFirstDates(component: string): string {
  const seen = new Set<string>();
  return component.replace(/^(BEGIN|DTSTART|DTEND|DUE)[:;].*\n(?:[ \t].*\n)*/gm, (line, name: string) => {
    if (name === "BEGIN") seen.clear();
    else if (seen.has(name)) return "";
    seen.add(name);
    return line;
  });
}

const isEvent = ({ text }: UnreadComponent): boolean => text.startsWith("BEGIN:VEVENT");

const describeUnread = ({ text, error }: UnreadComponent): UnreadEvent => ({
  uid: /^UID(?:;[^:\n]*)?:(.*)$/m.exec(text)?.[1]?.trim() ?? "",
  error,
});

const startOf = ({ start }: CalendarEvent): number => readDate(start)?.getTime() ?? 0;
