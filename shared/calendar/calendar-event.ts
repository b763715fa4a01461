import { nameFolder } from "../reading/folders-of.ts";
import { toLocalDayOfKnownTime } from "../reading/to-local-day.ts";
import { recordOf, textOf } from "../values.ts";
import { describeEnd, describeRecurrence } from "./describe-recurrence.ts";

type Fields = Readonly<Record<string, unknown>>;

/** What a calendar tells of an event besides its title, whichever program wrote it. */
export interface CalendarEvent {
  readonly start: Date | null;
  readonly end: Date | null;
  readonly isAllDay: boolean;
  /** In which it was planned, such as "Europe/Berlin". Empty where the calendar names none. */
  readonly timeZone: string;
  /** Such as "Every week on Friday". */
  readonly recurrence: string;
  /** Single dates of a series that differ from the others. */
  readonly changes: readonly ChangedDate[];
  readonly location: string;
  readonly organizer: string;
  readonly guests: readonly string[];
  readonly address: string;
  /** Pages that are attached to it. Files stand below it. */
  readonly attachedPages: readonly AttachedPage[];
  readonly description: string;
  /** Where it lay in its mailbox. */
  readonly folder: string;
}

interface AttachedPage {
  readonly address: string;
  /** Empty where the calendar doesn't name it. */
  readonly name: string;
}

interface ChangedDate extends Pick<CalendarEvent, "start" | "isAllDay"> {
  readonly title: string;
}

const ANSWERS: Readonly<Record<string, string>> = {
  accepted: "comes",
  declined: "doesn’t come",
  tentative: "may come",
  "needs-action": "hasn’t answered",
};

/** Calendars write most times as universal ones, wherever people had planned them. */
const UNIVERSAL_TIME = "Etc/UTC";

/** Reads the metadata of an entry. Null for what is no appointment. */
export function readCalendarEvent({ entity, original }: Fields): CalendarEvent | null {
  const properties = recordOf(recordOf(entity).properties);
  const facts = recordOf(original);
  return properties.startDate ? readFromMailbox(properties, facts) : readFromCalendarFile(properties, facts);
}

function readFromCalendarFile(properties: Fields, original: Fields): CalendarEvent | null {
  const { start_datetime, end_datetime, is_all_day, attendees } = properties;
  if (!start_datetime) return null;
  const isAllDay = is_all_day === true;
  const timeZone = textOf(original.timezone);
  return {
    // An event without a date, or with one that can't be read, has the time at which it was entered.
    start: original.start === start_datetime ? readMoment(start_datetime, isAllDay) : null,
    end: readMoment(end_datetime, isAllDay),
    isAllDay,
    timeZone: timeZone === UNIVERSAL_TIME ? "" : timeZone,
    recurrence: describeRecurrence(recordOf(original.rrule)),
    changes: readChanges(original),
    location: textOf(properties.location),
    organizer: withoutScheme(textOf(properties.organizer)),
    guests: Array.isArray(attendees) ? attendees.map((guest) => describeGuest(recordOf(guest))) : [],
    address: textOf(properties.url),
    attachedPages: [original.attach].flat().flatMap(readAttachedPage),
    description: textOf(properties.description),
    folder: "",
  };
}

/** Outlook has names of its own for all of it, and lists of guests as texts. */
function readFromMailbox(properties: Fields, original: Fields): CalendarEvent {
  const isAllDay = properties.is_all_day === true;
  return {
    start: readMoment(properties.startDate, isAllDay),
    end: readMoment(properties.endDate, isAllDay),
    isAllDay,
    timeZone: "",
    recurrence: writeRecurrence(properties),
    changes: readChanges(original),
    location: textOf(properties.location),
    organizer: "",
    guests: [original.requiredAttendees, original.optionalAttendees].map(textOf).filter(Boolean),
    address: "",
    attachedPages: [],
    description: "",
    folder: nameFolder({ mailFolder: original.originalFolderPath }),
  };
}

/** The appointment to which a mail invites, or which it accepts, declines or cancels. Null for all else. */
export function readInvitation({ entity }: Fields): CalendarEvent | null {
  const { appointment } = recordOf(recordOf(entity).properties);
  return appointment ? readFromMailbox(recordOf(appointment), {}) : null;
}

/** Of an appointment in a mailbox, this text below it says the same once more, for programs. */
export const isToldByEvent = (text: string, { processed_data }: Fields): boolean =>
  recordOf(processed_data).blockType === "calendar-details" && text.startsWith("Start: ");

/** "Every Tuesday from 8:00 AM to 8:30 AM, (UTC+01:00) Amsterdam, until 1 Mar 2025", wherever one reads it. */
function writeRecurrence({ recurrence, recurrence_time_zone, recurrence_end }: Fields): string {
  const text = textOf(recurrence);
  if (!text) return "";
  const sentence = text.charAt(0).toUpperCase() + text.slice(1);
  return (
    [sentence, textOf(recurrence_time_zone)].filter(Boolean).join(", ") + describeEnd(textOf(recurrence_end))
  );
}

const readChanges = ({ recurrences }: Fields): ChangedDate[] =>
  Object.values(recordOf(recurrences)).map((changed) => {
    const { start, summary, datetype } = recordOf(changed);
    const isDay = datetype === "date";
    return {
      start: readMoment(start, isDay),
      isAllDay: isDay,
      title: textOf(recordOf(summary).val ?? summary),
    };
  });

function readAttachedPage(attached: unknown): AttachedPage | [] {
  const { params, val = attached } = recordOf(attached);
  const address = textOf(val);
  const { FILENAME, "X-FILENAME": name = FILENAME } = recordOf(params);
  return /^https?:\/\//i.test(address) ? { address, name: textOf(name) } : [];
}

function describeGuest({ name, email, status }: Fields): string {
  const answer = ANSWERS[textOf(status)];
  return (textOf(name) || withoutScheme(textOf(email))) + (answer ? ` (${answer})` : "");
}

const withoutScheme = (address: string): string => address.replace(/^mailto:/i, "");

/** Earlier imports have stored a day as it began where the computer was. */
function readMoment(value: unknown, isDay: boolean): Date | null {
  const time = new Date(textOf(value)).getTime();
  if (Number.isNaN(time)) return null;
  return new Date(isDay ? toLocalDayOfKnownTime(time) : time);
}
