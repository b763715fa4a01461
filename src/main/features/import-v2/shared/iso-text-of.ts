const DAY_MS = 86_400_000;
const MAX_KEPT_DAYS = 20_000;
const MIDNIGHT = "00:00:00.000Z";

const padded = (count: number, width: number) =>
  Array.from({ length: count }, (_, number) => String(number).padStart(width, "0"));
const TWO_DIGITS = padded(60, 2);
const THREE_DIGITS = padded(1000, 3);

/** The beginnings of the texts, by the days since the epoch. */
const dates = new Map<number, string>();

/** What `toISOString` gives for a valid time, in a third of its time: imports write millions of them. */
export function isoTextOf(milliseconds: number): string {
  const time = Math.trunc(milliseconds);
  const day = Math.floor(time / DAY_MS);
  const ms = time - day * DAY_MS;
  const seconds = Math.floor(ms / 1000);
  const minutes = Math.floor(seconds / 60);
  const clock = `${TWO_DIGITS[Math.floor(minutes / 60)]}:${TWO_DIGITS[minutes % 60]}:${TWO_DIGITS[seconds % 60]}`;
  return `${dates.get(day) ?? writeDate(day)}${clock}.${THREE_DIGITS[ms % 1000]}Z`;
}

function writeDate(day: number): string {
  if (dates.size === MAX_KEPT_DAYS) dates.clear();
  const date = new Date(day * DAY_MS).toISOString().slice(0, -MIDNIGHT.length);
  dates.set(day, date);
  return date;
}
