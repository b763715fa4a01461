import {
  type CalendarEvent,
  readCalendarEvent,
  readInvitation,
} from "../../../../../shared/calendar/calendar-event.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import { describeEvent } from "../../../libs/describe-event.ts";
import { writeClock, writeLocalDay } from "./write-local-time.ts";

export interface Appointment {
  /** When it begins: "2024-01-31 10:00", or the day alone. A mail about it has a time of its own. */
  readonly start: string | undefined;
  /** From when until when, how often and where, line by line. */
  readonly time: readonly string[];
  /** The same, with all else that the calendar tells besides the title. */
  readonly details: readonly string[];
}

/** Nothing for what neither is an appointment nor a mail about one. */
export function describeAppointment(metadata: PlainRecord): Appointment | undefined {
  const ownEvent = readCalendarEvent(metadata);
  const event = ownEvent ?? readInvitation(metadata);
  if (!event) return undefined;
  // That of this computer, like everything else that its user reads.
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
  return {
    start: ownEvent?.start ? writeStart(ownEvent.start.getTime(), ownEvent) : undefined,
    get time() {
      return describeEvent(event, { timeZone, isBrief: true });
    },
    get details() {
      return describeEvent(event, { timeZone });
    },
  };
}

/** Many an appointment in the evening begins with a day of universal time. */
const writeStart = (time: number, { isAllDay }: CalendarEvent): string =>
  isAllDay ? writeLocalDay(time) : writeClock(time);
