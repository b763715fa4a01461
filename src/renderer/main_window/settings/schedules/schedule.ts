/*
 * Translates between cron expressions, a small Schedule type and readable sentences. parseSchedule
 * accepts only the patterns the type can hold and gives undefined for the rest, which
 * describeSchedule tells in general words. toCronExpression goes the other way and covers every
 * kind of schedule. Values pass through without a check against the calendar, and weekdays are
 * normalised to 0 to 6 in ascending order, on which the naming of days relies.
 */
import { formatClock } from "../../formats/times.ts";

/** A time at which a task comes round, as far as people set such times. */
export type Schedule =
  | { readonly every: "minutes" | "hours"; readonly count: number }
  | { readonly every: "hour"; readonly minute: number }
  | { readonly every: "day"; readonly hour: number; readonly minute: number }
  /** Days from Sunday, 0, on. */
  | {
      readonly every: "week";
      readonly days: readonly number[];
      readonly hour: number;
      readonly minute: number;
    }
  | { readonly every: "month"; readonly day: number; readonly hour: number; readonly minute: number };

/** Reads a cron expression. Nothing for one that says more than the above. */
export function parseSchedule(expression: string): Schedule | undefined {
  // A sixth field lands in more, so expressions with seconds are turned down below instead of
  // being read one field off.
  const [minutes = "", hours = "", days = "", months, weekdays = "", more] = expression.trim().split(/\s+/);
  if (months !== "*" || more !== undefined) return undefined;
  if (hours === "*" && days === "*" && weekdays === "*") return parseShortStep(minutes);
  const step = stepOf(hours);
  if (step && minutes === "0" && days === "*" && weekdays === "*") return { every: "hours", count: step };
  const minute = numberOf(minutes);
  const hour = numberOf(hours);
  if (minute === undefined || hour === undefined) return undefined;
  if (days === "*" && weekdays === "*") return { every: "day", hour, minute };
  if (days === "*") {
    const chosen = parseWeekdays(weekdays);
    return chosen && { every: "week", days: chosen, hour, minute };
  }
  const day = numberOf(days);
  // A day of the month together with a weekday is not a monthly schedule, so "0 4 1 * 1" gives
  // undefined.
  return day !== undefined && weekdays === "*" ? { every: "month", day, hour, minute } : undefined;
}

/**
 * Writes weekdays as a list, so a range does not come back as it was: "1-5" is written as
 * "1,2,3,4,5".
 */
export function toCronExpression(schedule: Schedule): string {
  switch (schedule.every) {
    case "minutes":
      return `*/${schedule.count} * * * *`;
    case "hours":
      return `0 */${schedule.count} * * *`;
    case "hour":
      return `${schedule.minute} * * * *`;
    case "day":
      return `${schedule.minute} ${schedule.hour} * * *`;
    case "week":
      return `${schedule.minute} ${schedule.hour} * * ${schedule.days.join(",")}`;
    case "month":
      return `${schedule.minute} ${schedule.hour} ${schedule.day} * *`;
  }
}

/** "Every Monday and Friday at 09:00", "Every day at 03:00 (UTC)". */
export function describeSchedule(expression: string, timezone = "local"): string {
  const schedule = parseSchedule(expression);
  // Added only where a time of day is told; steps and hourly runs are described without a zone.
  const zone = timezone === "local" ? "" : ` (${timezone})`;
  if (!schedule) return "At times of its own";
  switch (schedule.every) {
    case "minutes":
      return schedule.count === 1 ? "Every minute" : `Every ${schedule.count} minutes`;
    case "hours":
      return `Every ${schedule.count} hours`;
    case "hour":
      return schedule.minute === 0 ? "Every hour" : `Every hour at ${schedule.minute} minutes past`;
    case "day":
      return `Every day at ${timeOf(schedule)}${zone}`;
    case "week":
      return `Every ${nameDays(schedule.days)} at ${timeOf(schedule)}${zone}`;
    case "month":
      return `On day ${schedule.day} of every month at ${timeOf(schedule)}${zone}`;
  }
}

/** 2023 began on a Sunday. */
export const weekdayName = (day: number): string =>
  new Intl.DateTimeFormat(undefined, { weekday: "long" }).format(new Date(2023, 0, 1 + day));

const timeOf = ({ hour, minute }: { hour: number; minute: number }): string =>
  formatClock(new Date(2023, 0, 1, hour, minute));

function nameDays(days: readonly number[]): string {
  // Completes "Every … at" to "Every day at".
  if (days.length === 7) return "day";
  // Compares the joined text, which works only because parseWeekdays sorts the days.
  if (days.join() === "1,2,3,4,5") return "weekday";
  return new Intl.ListFormat().format(days.map(weekdayName));
}

function parseShortStep(minutes: string): Schedule | undefined {
  const count = minutes === "*" ? 1 : stepOf(minutes);
  if (count) return { every: "minutes", count };
  const minute = numberOf(minutes);
  return minute === undefined ? undefined : { every: "hour", minute };
}

/**
 * Reads lists and ranges, also mixed: "1,3-5" gives 1, 3, 4 and 5. One unreadable part makes the
 * whole undefined.
 */
function parseWeekdays(text: string): readonly number[] | undefined {
  const days = text.split(",").flatMap((part) => {
    // A single day is a range from itself to itself, because to falls back on from.
    const [from = Number.NaN, to = from] = part.split("-").map((day) => numberOf(day) ?? Number.NaN);
    // "5-7" has the length 3 and gives 5, 6 and 7. A range that runs backwards, or one with NaN at
    // an end, yields NaN, which marks the text as unreadable.
    return from <= to ? Array.from({ length: to - from + 1 }, (_, index) => from + index) : [Number.NaN];
  });
  // Sunday is also the seventh day.
  const numbers = [...new Set(days.map((day) => day % 7))].sort();
  // NaN stays NaN after the remainder and fails this comparison.
  return numbers.every((day) => day >= 0) ? numbers : undefined;
}

const stepOf = (text: string): number | undefined => numberOf(/^\*\/(.+)$/.exec(text)?.[1] ?? "");
/**
 * One or two digits and nothing else, so names such as "MON", lists and ranges give undefined.
 */
const numberOf = (text: string): number | undefined => (/^\d{1,2}$/.test(text) ? Number(text) : undefined);
