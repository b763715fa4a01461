import { toLocalDay } from "../../../../../shared/reading/to-local-day.ts";

const DAY_MS = 24 * 60 * 60 * 1000;
const DAY_LENGTH = "2024-01-31".length;

/**
 * "2024-01-31 10:00", as the clock of this computer shows it, or the day alone where the source knows no more. Empty where
 * it knows no time at all.
 */
export function writeLocalTime(time: number): string {
  // Imports write the beginning of 1970 for a time that nobody knows.
  if (time === 0 || Number.isNaN(new Date(time).getTime())) return "";
  return time % DAY_MS === 0 ? writeClock(toLocalDay(time)).slice(0, DAY_LENGTH) : writeClock(time);
}

/** The same for a time that is known to the minute. */
export function writeClock(time: number): string {
  const date = new Date(time);
  const day = [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(toDigits).join("-");
  return `${day} ${[date.getHours(), date.getMinutes()].map(toDigits).join(":")}`;
}

/** "2024-01-31". */
export const writeLocalDay = (time: number): string => writeLocalTime(time).slice(0, DAY_LENGTH);

const toDigits = (number: number): string => String(number).padStart(2, "0");
