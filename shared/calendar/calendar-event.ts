import { nameFolder } from "../reading/folders-of.ts";
import { toLocalDayOfKnownTime } from "../reading/to-local-day.ts";
import { writePerson } from "../reading/write-person.ts";
import { recordOf, textOf } from "../values.ts";
import { describeEnd, describeRecurrence } from "./describe-recurrence.ts";

type Fields = Readonly<Record<string, unknown>>;

/** What a calendar tells of an event, whichever program wrote it. */
export interface CalendarEvent {
  readonly title: string;
  readonly isCancelled: boolean;
  readonly start: Date | null;
  readonly end: Date | null;
  readonly isAllDay: boolean;
  /** In which it was planned, such as "Europe/Berlin". Empty where the calendar names none. */
  readonly timeZone: string;
  /** Such as "Every week on Friday". */
  readonly recurrence: string;
  /** Single dates that were taken out of a series. */
  readonly leftOut: readonly Date[];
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

export interface AttachedPage {
  readonly address: string;
  /** Empty where the calendar doesn't name it. */
  readonly name: string;
}

export interface ChangedDate extends CalendarEvent {
  /** When it would be without the change. Outlook doesn’t tell. */
  readonly plannedStart: Date | null;
}

const ANSWERS: Readonly<Record<string, string>> = {
  accepted: "comes",
  declined: "doesn’t come",
  tentative: "may come",
  "needs-action": "hasn’t answered",
};

/** Of the mail that tells it. */
const CANCELLATION = /^IPM\.Schedule\.Meeting\.Canceled/i;

/** Calendars write most times as universal ones, wherever people had planned them. */
const UNIVERSAL_TIME = "Etc/UTC";

const WRITTEN_DAY_LENGTH = "20240131".length;

/** Reads the metadata of an entry. Null for what is no appointment. */
export function readCalendarEvent({ entity, original }: Fields): CalendarEvent | null {
  const properties = recordOf(recordOf(entity).properties);
  const facts = recordOf(original);
  if (properties.startDate) return readFromMailbox(properties, facts);
  return properties.start_datetime ? readFromCalendarFile(properties, facts) : null;
}

function readFromCalendarFile(properties: Fields, original: Fields): CalendarEvent {
  const { start_datetime, end_datetime, is_all_day, attendees } = properties;
  const isAllDay = is_all_day === true;
  const timeZone = textOf(original.timezone);
  return {
    title: textOf(properties.title),
    isCancelled: lineTextOf(original.status).toUpperCase() === "CANCELLED",
    // An event without a date, or with one that can't be read, has the time at which it was entered.
    start: original.start === start_datetime ? readMoment(start_datetime, isAllDay) : null,
    end: readMoment(end_datetime, isAllDay),
    isAllDay,
    timeZone: isAllDay || timeZone === UNIVERSAL_TIME ? "" : timeZone,
    recurrence: describeRecurrence(readRule(original)),
    leftOut: readLeftOut(original, isAllDay),
    changes: readChanges(original),
    location: textOf(properties.location),
    organizer: writePerson(textOf(properties.organizer_name), withoutScheme(textOf(properties.organizer))),
    guests: Array.isArray(attendees) ? attendees.map((guest) => describeGuest(recordOf(guest))) : [],
    address: textOf(properties.url),
    attachedPages: [original.attach].flat().flatMap(readAttachedPage),
    description: textOf(properties.description),
    folder: "",
  };
}

/** How an event comes again, as calendars write it: "YEARLY" for `FREQ`. */
export function readRule({ rrule, timezone }: Fields): Fields {
  const { UNTIL, ...rule } = recordOf(rrule);
  if (UNTIL === undefined) return rule;
  // Whole days and times without a zone end on the day that stands there, though it looks like a moment of universal time.
  return { ...rule, UNTIL: timezone ? UNTIL : textOf(UNTIL).slice(0, WRITTEN_DAY_LENGTH) };
}

/** Outlook has names of its own for all of it, and lists of guests as texts. */
function readFromMailbox(properties: Fields, original: Fields): CalendarEvent {
  const isAllDay = properties.is_all_day === true;
  return {
    title: textOf(properties.title),
    isCancelled: CANCELLATION.test(textOf(original.messageClass)),
    start: readMoment(properties.startDate, isAllDay),
    end: readMoment(properties.endDate, isAllDay),
    isAllDay,
    timeZone: "",
    recurrence: writeRecurrence(properties),
    leftOut: [],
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
export function readInvitation({ entity, original }: Fields): CalendarEvent | null {
  const { appointment } = recordOf(recordOf(entity).properties);
  const { messageClass } = recordOf(original);
  return appointment ? readFromMailbox(recordOf(appointment), { messageClass }) : null;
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

/** Single dates that were taken out of a series. */
export const readLeftOut = ({ exdate }: Fields, isAllDay: boolean): Date[] =>
  Object.values(recordOf(exdate)).flatMap((date) => readMoment(date, isAllDay) ?? []);

/** Single dates of a series that differ from the others, by their time. */
export const readChanges = ({ recurrences }: Fields): ChangedDate[] =>
  Object.values(recordOf(recurrences))
    .map((date) => readChange(recordOf(date)))
    .sort((one, other) => Number(one.start) - Number(other.start));

function readChange(written: Fields): ChangedDate {
  const event = readFromCalendarFile(describeProperties(written), written);
  return { ...event, plannedStart: readMoment(written.recurrenceid, event.isAllDay) };
}

/** Of a single date, only what its calendar wrote is kept. Who comes is told for the whole series. */
const describeProperties = (written: Fields): Fields => ({
  title: lineTextOf(written.summary),
  description: lineTextOf(written.description),
  location: lineTextOf(written.location),
  start_datetime: written.start,
  end_datetime: written.end,
  is_all_day: written.datetype === "date",
  url: lineTextOf(written.url),
});

/** The text of a line in a calendar, which may have had parameters. */
const lineTextOf = (line: unknown): string => textOf(recordOf(line).val ?? line);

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
