const DAY_MS = 86_400_000;
const MAX_KEPT_DAYS = 20_000;
const MIDNIGHT = "00:00:00.000Z";

const writeAll = (count: number, write: (number: number) => string) =>
  Array.from({ length: count }, (_, number) => write(number));
const pad = (number: number, width = 2) => String(number).padStart(width, "0");

// Large pieces, since most of the time is spent on joining them.
const MINUTES = writeAll(24 * 60, (minute) => `${pad(Math.floor(minute / 60))}:${pad(minute % 60)}:`);
const SECONDS = writeAll(60, (second) => `${pad(second)}.`);
const MILLISECONDS = writeAll(1000, (ms) => `${pad(ms, 3)}Z`);

/** The beginnings of the texts, by the days since the epoch. */
const dates = new Map<number, string>();

/** What `toISOString` gives for a valid time, in a third of its time: imports write millions of them. */
export function isoTextOf(milliseconds: number): string {
  const time = Math.trunc(milliseconds);
  const day = Math.floor(time / DAY_MS);
  const ms = time - day * DAY_MS;
  const seconds = Math.floor(ms / 1000);
  const minute = `${dates.get(day) ?? writeDate(day)}${MINUTES[Math.floor(seconds / 60)]}`;
  return minute + (SECONDS[seconds % 60]! + MILLISECONDS[ms % 1000]!);
}

function writeDate(day: number): string {
  if (dates.size === MAX_KEPT_DAYS) dates.clear();
  const date = new Date(day * DAY_MS).toISOString().slice(0, -MIDNIGHT.length);
  dates.set(day, date);
  return date;
}
