const HOUR_MS = 60 * 60 * 1000;
const DAY_MS = 24 * HOUR_MS;
/** Hardly anybody lives further east of Greenwich than New Zealand, or further west than Hawaii, which is 10 hours behind. */
const FARTHEST_EAST_MS = 13.5 * HOUR_MS;

interface Times {
  readonly isAllDay: boolean;
  readonly startTime: Date | null;
  readonly endTime?: Date | null;
}

/**
 * An appointment of whole days, from and to when these begin in Greenwich, like those of other calendars. The archive only
 * knows the moments at which they began where it was entered.
 */
export function inWholeDays<Event extends Times>(event: Event): Event {
  const { isAllDay, startTime, endTime } = event;
  if (!isAllDay) return event;
  return { ...event, startTime: startTime && toDay(startTime), ...(endTime && { endTime: toDay(endTime) }) };
}

export const toDay = (time: Date): Date =>
  new Date(Math.floor((time.getTime() + FARTHEST_EAST_MS) / DAY_MS) * DAY_MS);
