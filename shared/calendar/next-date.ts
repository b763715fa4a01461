import { readLastDay } from "./describe-recurrence.ts";

const DAY_MS = 24 * 60 * 60 * 1000;

interface Step {
  readonly days?: number;
  readonly months?: number;
}

const STEPS: Readonly<Record<string, Step>> = {
  DAILY: { days: 1 },
  WEEKLY: { days: 7 },
  MONTHLY: { months: 1 },
  YEARLY: { months: 12 },
};
const LONGEST_MONTH_DAYS = 31;
/** More than the shorter months and the leap years add up to. */
const MOST_TRIES = 100;

/**
 * When a series that began on a day comes next. It is only about right where the rule names other weekdays than that of
 * its start, which is near enough to find the place in a calendar.
 */
export function findNextDate(
  start: Date,
  rule: Readonly<Record<string, unknown>>,
  from: number,
): Date | undefined {
  const step = STEPS[String(rule.FREQ)];
  if (!step) return undefined;
  const interval = Math.max(Number(rule.INTERVAL) || 1, 1);
  const longestDays = (step.days ?? 0) + (step.months ?? 0) * LONGEST_MONTH_DAYS;
  const passedDays = Math.max(from - start.getTime(), 0) / DAY_MS;
  const first = Math.max(Math.floor(passedDays / (longestDays * interval)) - 1, 0);
  for (let times = first; times < first + MOST_TRIES; times += 1) {
    const date = goOn(start, step, times * interval);
    // There is no 31st of April.
    if (date.getTime() < from || (step.months && date.getDate() !== start.getDate())) continue;
    return isOver(date, times, rule) ? undefined : date;
  }
  return undefined;
}

function goOn(start: Date, { days = 0, months = 0 }: Step, times: number): Date {
  const date = new Date(start);
  date.setMonth(date.getMonth() + months * times, date.getDate() + days * times);
  return date;
}

function isOver(date: Date, times: number, { COUNT, UNTIL }: Readonly<Record<string, unknown>>): boolean {
  if (Number(COUNT) > 0 && times >= Number(COUNT)) return true;
  const lastDay = readLastDay(String(UNTIL));
  return lastDay !== undefined && date >= goOn(lastDay, { days: 1 }, 1);
}
