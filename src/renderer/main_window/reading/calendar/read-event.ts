import { type CalendarEvent, readCalendarEvent } from "../../../../../shared/calendar/calendar-event.ts";
import { nameFolder } from "../../../../../shared/reading/folders-of.ts";

type Fields = Readonly<Record<string, unknown>>;

export interface ShownEvent extends CalendarEvent {
  /** Where it lay in its mailbox. */
  readonly folder?: string;
}

/** What an event tells by its metadata. Those of mailboxes have names of their own for it. */
export function readEvent({ entity, original }: Fields): ShownEvent | null {
  const { properties = {} } = (entity ?? {}) as { properties?: Fields };
  const facts = (original ?? {}) as Fields;
  const { startDate: start, endDate: end } = properties;
  if (!start) return readCalendarEvent(properties, facts);
  const attendees = [facts.requiredAttendees, facts.optionalAttendees]
    .filter(Boolean)
    .map((name) => ({ name }));
  const event = readCalendarEvent(
    { ...properties, start_datetime: start, end_datetime: end, attendees },
    { start },
  );
  return event && { ...event, folder: nameFolder({ mailFolder: facts.originalFolderPath }) };
}

/** Of an event in a mailbox, this text below it says the same once more, for programs. */
export const isToldByEvent = (text: string, { blockType }: Fields): boolean =>
  blockType === "calendar-details" && text.startsWith("Start: ");
