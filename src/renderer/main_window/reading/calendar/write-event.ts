import type { CalendarEvent } from "../../../../../shared/calendar/calendar-event.ts";
import { writeEventTime, writeTimeInZone } from "./event-time.ts";
import { writeDescription } from "./write-description.ts";

/** What the card of an event shows below its title, line by line. */
export function writeEvent(event: CalendarEvent): string[] {
  const { recurrence, changes, location, organizer, guests, address, attachedPages, folder } = event;
  const facts: readonly (readonly [name: string, value: string])[] = [
    ["When", joinPresent([writeEventTime(event), writeTimeInZone(event)], " · ")],
    ["Repeats", recurrence],
    ...changes.map(({ start, isAllDay, title }) => {
      const time = writeEventTime({ start, end: null, isAllDay });
      return ["Changed once", joinPresent([time, title], ", ")] as const;
    }),
    ["Where", location],
    ["Invited by", organizer],
    ["Guests", guests.join(", ")],
    ["Link", address],
    ["Folder", folder],
    ...attachedPages.map(({ name, address }) => ["Attached", joinPresent([name, address], " ")] as const),
  ];
  const description = writeDescription(event.description).trim();
  return [
    ...facts.flatMap(([name, value]) => (value ? `${name}: ${value}` : [])),
    ...(description ? ["", description] : []),
  ];
}

const joinPresent = (texts: readonly string[], separator: string): string =>
  texts.filter(Boolean).join(separator);
