import type { CalendarEvent } from "../../../../../shared/calendar/calendar-event.ts";
import { readDescription } from "../../../../../shared/calendar/read-description.ts";
import { writeText } from "../../../../../shared/reading/write-text.ts";
import { writeEventTime, writeTimeInZone } from "./event-time.ts";
import { parsePage } from "./parse-page.ts";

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
  const description = writeText(readDescription(event.description, parsePage)).trim();
  return [
    ...facts.flatMap(([name, value]) => (value ? `${name}: ${value}` : [])),
    ...(description ? ["", description] : []),
  ];
}

const joinPresent = (texts: readonly string[], separator: string): string =>
  texts.filter(Boolean).join(separator);
