import type { VEvent } from "node-ical";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { readZoneName } from "./own-time-zones.ts";

/** An event as it was parsed. Any of its properties may be missing. */
export type CalendarEvent = Partial<VEvent>;

const HALF_DAY_MS = 12 * 60 * 60 * 1000;

/** Dates that can't be read come as they are written. A day is its first moment in UTC, wherever this computer is. */
export function readDate(value: unknown): Date | undefined {
  if (!(value instanceof Date) || Number.isNaN(value.getTime())) return undefined;
  if (!("dateOnly" in value)) return value;
  // The parser gives its first moment here. After 24 hours on which the clocks changed, that is only about right.
  const noon = new Date(value.getTime() + HALF_DAY_MS);
  const day = new Date(0);
  day.setUTCFullYear(noon.getFullYear(), noon.getMonth(), noon.getDate());
  return day;
}

/** The id of the time zone in which the event was planned. */
export const timeZoneOf = ({ start }: CalendarEvent): string | undefined =>
  readDate(start) && start?.tz && readZoneName(start.tz);

/** "WEEKLY" for FREQ, and so on. */
export function readRecurrenceRule({ rrule }: CalendarEvent): Readonly<Record<string, string>> | undefined {
  const [, rule] = /^RRULE:(.+)$/m.exec(rrule?.toString() ?? "") ?? [];
  return rule === undefined
    ? undefined
    : Object.fromEntries(
        rule
          .split(";")
          .map((part) => part.split("=", 2))
          .sort(),
      );
}

/**
 * What the calendar says of an event, without what differs at each import: the parser's own objects, the names that it
 * invents for components in components, and the time of the export.
 */
export function toPlainEvent(event: CalendarEvent): PlainRecord {
  const { rrule: _, recurrences, exdate, dtstamp: __, ...rest } = event;
  const rrule = readRecurrenceRule(event);
  const timezone = timeZoneOf(event);
  const components = Object.values<unknown>(rest).filter(isComponent);
  return {
    ...mapValues(
      Object.fromEntries(Object.entries(rest).filter(([, value]) => !isComponent(value))),
      toPlainValue,
    ),
    ...(components.length > 0 && {
      components: components.map((component) => toPlainEvent(component as CalendarEvent)),
    }),
    ...(timezone && { timezone }),
    ...(rrule && { rrule }),
    ...(exdate && { exdate: mapValues(eachOnce(exdate), toPlainValue) }),
    ...(recurrences && { recurrences: mapValues(eachOnce(recurrences), toPlainEvent) }),
  };
}

const toPlainValue = (value: unknown): unknown =>
  Array.isArray(value) ? value.map(toPlainValue) : (readDate(value) ?? value);

const mapValues = <Value, Mapped>(record: Readonly<Record<string, Value>>, map: (value: Value) => Mapped) =>
  Object.fromEntries(Object.entries(record).map(([name, value]) => [name, map(value)]));

/** The parser names each by its day and by its time. */
export function eachOnce<Value>(byTime: Readonly<Record<string, Value>>): Record<string, Value> {
  const seen = new Set<Value>();
  return Object.fromEntries(
    Object.entries(byTime).filter(([, value]) => !seen.has(value) && seen.add(value)),
  );
}

export const isComponent = (value: unknown): value is PlainRecord & { readonly type: string } =>
  isRecord(value) && typeof value.type === "string";
