import type { VEvent } from "node-ical";
import { isRecord, type PlainRecord } from "../../../../libs/parse-record.ts";
import { readZoneName } from "./own-time-zones.ts";

/** An event as it was parsed. Any of its properties may be missing. */
export type CalendarEvent = Partial<VEvent>;

/** Dates that can't be read come as they are written. */
export const readDate = (value: unknown): Date | undefined =>
  value instanceof Date && !Number.isNaN(value.getTime()) ? value : undefined;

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
    ...Object.fromEntries(Object.entries(rest).filter(([, value]) => !isComponent(value))),
    ...(components.length > 0 && {
      components: components.map((component) => toPlainEvent(component as CalendarEvent)),
    }),
    ...(timezone && { timezone }),
    ...(rrule && { rrule }),
    ...(exdate && { exdate: eachOnce(exdate) }),
    ...(recurrences && {
      recurrences: Object.fromEntries(
        Object.entries(eachOnce(recurrences)).map(([day, changed]) => [day, toPlainEvent(changed)]),
      ),
    }),
  };
}

/** The parser names each by its day and by its time. */
function eachOnce<Value>(byTime: Readonly<Record<string, Value>>): Record<string, Value> {
  const seen = new Set<Value>();
  return Object.fromEntries(
    Object.entries(byTime).filter(([, value]) => !seen.has(value) && seen.add(value)),
  );
}

export const isComponent = (value: unknown): value is PlainRecord & { readonly type: string } =>
  isRecord(value) && typeof value.type === "string";
