import { toLocalDay } from "../reading/to-local-day.ts";
import { describeRecurrence } from "./describe-recurrence.ts";

type Fields = Readonly<Record<string, unknown>>;

/** What a calendar tells of an event besides its title. */
export interface CalendarEvent {
  readonly start: Date | null;
  readonly end: Date | null;
  readonly isAllDay: boolean;
  /** In which it was planned, such as "Europe/Berlin". */
  readonly timeZone: string;
  /** Such as "Every week on Friday". */
  readonly recurrence: string;
  /** Single dates of a series that differ from the others. */
  readonly changes: readonly { readonly start: Date | null; readonly title: string }[];
  readonly location: string;
  readonly organizer: string;
  readonly guests: readonly string[];
  readonly address: string;
  readonly description: string;
}

const ANSWERS: Readonly<Record<string, string>> = {
  ...{
    accepted: "comes",
    declined: "doesn’t come",
    tentative: "may come",
    "needs-action": "hasn’t answered",
  },
};

/** Null also for an appointment of a mailbox, which says all of this in its text. */
export function readCalendarEvent(properties: Fields, original: Fields): CalendarEvent | null {
  const { start_datetime, end_datetime, is_all_day, attendees } = properties;
  if (!start_datetime) return null;
  const isAllDay = is_all_day === true;
  const read = isAllDay ? readDay : readTime;
  return {
    // An event without a date, or with one that can't be read, has the time at which it was entered.
    start: original.start === start_datetime ? read(start_datetime) : null,
    end: read(end_datetime),
    isAllDay,
    timeZone: textOf(original.timezone),
    recurrence: describeRecurrence(recordOf(original.rrule)),
    changes: Object.values(recordOf(original.recurrences)).map((changed) => {
      const { start, summary } = recordOf(changed);
      return { start: read(start), title: textOf(recordOf(summary).val ?? summary) };
    }),
    location: textOf(properties.location),
    organizer: withoutScheme(textOf(properties.organizer)),
    guests: Array.isArray(attendees) ? attendees.map((guest) => describeGuest(recordOf(guest))) : [],
    address: textOf(properties.url),
    description: textOf(properties.description),
  };
}

function describeGuest({ name, email, status }: Fields): string {
  const answer = ANSWERS[textOf(status)];
  return (textOf(name) || withoutScheme(textOf(email))) + (answer ? ` (${answer})` : "");
}

const withoutScheme = (address: string): string => address.replace(/^mailto:/i, "");

function readTime(value: unknown): Date | null {
  const time = new Date(textOf(value));
  return Number.isNaN(time.getTime()) ? null : time;
}

function readDay(value: unknown): Date | null {
  const time = readTime(value);
  return time && new Date(toLocalDay(time.getTime()));
}

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

const recordOf = (value: unknown): Fields =>
  typeof value === "object" && value !== null ? (value as Fields) : {};
