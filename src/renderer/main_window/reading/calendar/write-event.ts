import type { CalendarEvent } from "../../../../../shared/calendar/calendar-event.ts";
import { listEventLines } from "../../../../../shared/calendar/list-event-lines.ts";
import { writeEventLines } from "../../../../../shared/calendar/write-event-lines.ts";
import { writeTimeWithZone } from "./event-time.ts";
import { parsePage } from "./parse-page.ts";

/** What the card of an event shows below its title, line by line. */
export const writeEvent = (event: CalendarEvent): string[] =>
  writeEventLines(listEventLines(event, writeTimeWithZone), parsePage);
