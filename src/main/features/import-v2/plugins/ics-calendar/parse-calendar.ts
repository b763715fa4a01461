import ical from "node-ical";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import { normalizeLineEndings } from "../../shared/normalize-line-endings.ts";
import { type CalendarEvent, isComponent, readDate } from "./calendar-records.ts";
import { decodeQuotedLines } from "./decode-quoted-lines.ts";
import { divideCalendar } from "./divide-calendar.ts";
import { HomeZone } from "./home-zone.ts";
import { normalizeIcsText } from "./ics-text.ts";
import { applyOwnTimeZones, markZone } from "./own-time-zones.ts";
import { splitSingleDates } from "./single-dates.ts";

interface UnreadEvent {
  readonly uid: string;
  readonly summary: string;
  /** Of a series. Nobody knows which date it is. */
  readonly isSingleDate: boolean;
}

export interface ParsedCalendar {
  /** By their start. */
  readonly events: readonly CalendarEvent[];
  /** Events without an id are named by their title and times, some of which were misread when they got their name. */
  readonly namedAs: ReadonlyMap<CalendarEvent, CalendarEvent>;
  /** The properties of the calendar itself. */
  readonly calendarComponent: PlainRecord | undefined;
  /** Tasks, time zones and the like. */
  readonly otherComponents: readonly PlainRecord[];
  /** Damaged events, as far as they tell what they are. */
  readonly unread: readonly UnreadEvent[];
  /** There may have been further events. */
  readonly isCutOff: boolean;
  /** In which the times without one are read. Nothing where all have one. */
  readonly homeZone: string | undefined;
}

/** The parser alone would give up a file for one event, and keep only the last of several calendars. */
export function parseCalendar(text: string, homeZone: HomeZone, namingText: string): ParsedCalendar {
  const divided = divide(text);
  const named = namingText === text ? divided : divide(namingText);
  const parse = (components: readonly string[]) =>
    parseReadable(components, (readable) =>
      ical.sync.parseICS(["BEGIN:VCALENDAR", divided.properties, ...readable, "END:VCALENDAR"].join("\n")),
    );
  const settle = (components: readonly string[]) =>
    components.map((component) => homeZone.apply(component, (offset) => markZone("", offset)));
  const zoned = applyOwnTimeZones(divided.components.map(decodeQuotedLines));
  const prepared = settle(zoned);
  const { records, refused } = parse(prepared);
  const components = Object.values(records).filter(isComponent);
  const events = eventsOf(records).flatMap(splitSingleDates);
  const isPrepared = prepared.some((component, index) => component !== named.components[index]);
  const withoutId = isPrepared ? events.filter(hasNoId) : [];
  const misread =
    withoutId.length > 0 ? eventsOf(parse(settle(named.components)).records).filter(hasNoId) : [];
  const unread = [...refused, ...divided.damaged]
    .filter((component) => component.startsWith("BEGIN:VEVENT"))
    .map((event) => ({
      uid: readLine(event, "UID"),
      summary: readLine(event, "SUMMARY"),
      isSingleDate: readLine(event, "RECURRENCE-ID") !== "",
    }));
  if (events.length === 0 && unread.length > 0) throw new Error("None of its events can be read");
  if (events.length === 0 && divided.isCutOff) throw new Error("It holds no calendar");
  return {
    events: events.toSorted((one, other) => startOf(one) - startOf(other)),
    namedAs: new Map(withoutId.map((event, index) => [event, misread[index] ?? event])),
    calendarComponent: components.findLast(({ type }) => type === "VCALENDAR"),
    otherComponents: components.filter(({ type }) => type !== "VEVENT" && type !== "VCALENDAR"),
    unread,
    isCutOff: divided.isCutOff,
    homeZone: zoned.some(HomeZone.hasTimesWithoutZone) ? homeZone.id : undefined,
  };
}

const divide = (text: string) => divideCalendar(escapeSeparators(normalizeLineEndings(text)));

/** For the parser, a line with one of these is none. Texts that were copied from elsewhere hold them. */
const escapeSeparators = (text: string): string => text.replace(/[\u2028\u2029]/g, "\\n");

function parseReadable(components: readonly string[], parse: (components: readonly string[]) => PlainRecord) {
  const refused: string[] = [];
  try {
    return { records: parse(components), refused };
  } catch {
    const isReadable = (component: string): boolean => {
      try {
        parse([component]);
        return true;
      } catch {
        return false;
      }
    };
    const readable = components.flatMap((component) => {
      const found = isReadable(component)
        ? component
        : [keepFirstDates(component), leaveOutZones(component)].find(isReadable);
      if (found === undefined) refused.push(component);
      return found ?? [];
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

/** Some events are in a zone that nobody defines, such as "PST". */
const leaveOutZones = (component: string): string =>
  component.replace(/^((?:DTSTART|DTEND|DUE|RECURRENCE-ID|EXDATE)\b.*?);TZID=(?:"[^"\n]*"|[^:;\n]*)/gm, "$1");

/** Empty where the event has none. */
const readLine = (event: string, name: string): string =>
  new RegExp(`^${name}(?:;[^:\\n]*)?:(.*)$`, "m")
    .exec(event.replace(/\n[ \t]/g, ""))?.[1]
    ?.replace(/\\([\\,;])/g, "$1")
    .trim() ?? "";

const eventsOf = (records: PlainRecord): CalendarEvent[] =>
  Object.values(records).filter(
    (record) => isComponent(record) && record.type === "VEVENT",
  ) as CalendarEvent[];

const hasNoId = ({ uid }: CalendarEvent): boolean => normalizeIcsText(uid).trim() === "";

/** A day comes before what begins on it here. */
const startOf = ({ start }: CalendarEvent): number => (readDate(start) && start ? start.getTime() : 0);
