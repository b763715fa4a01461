const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

const relative = new Intl.RelativeTimeFormat(undefined, { numeric: "auto" });
const inNumbers = new Intl.RelativeTimeFormat();
const clock = new Intl.DateTimeFormat(undefined, { timeStyle: "short" });
const day = new Intl.DateTimeFormat(undefined, { day: "numeric", month: "short", year: "numeric" });
const dayOfYear = new Intl.DateTimeFormat(undefined, { day: "numeric", month: "short" });
const month = new Intl.DateTimeFormat(undefined, { month: "long", year: "numeric" });
const shortMonth = new Intl.DateTimeFormat(undefined, { month: "short", year: "numeric" });
const moment = new Intl.DateTimeFormat(undefined, { dateStyle: "long", timeStyle: "short" });

type Time = number | Date;

/** "14:05". */
export const formatClock = (time: Time): string => clock.format(time);

/** "3 Mar 2024". */
export const formatDay = (time: Time): string => day.format(time);

/** "3 Mar", where the year is clear. */
export const formatDayOfYear = (time: Time): string => dayOfYear.format(time);

/** "March 2024". */
export const formatMonth = (time: Time): string => month.format(time);

/** "Mar 2019 – Jun 2024", or a single month. */
export const formatMonths = (from: Time, to: Time): string => shortMonth.formatRange(from, to);

/** "3 March 2024 at 14:05". */
export const formatMoment = (time: Time): string => moment.format(time);

/** "2024-03-03", as date fields and addresses write it. */
export function toDayText(time: Time): string {
  const date = new Date(time);
  const parts = [date.getFullYear(), date.getMonth() + 1, date.getDate()];
  return parts.map((part) => String(part).padStart(2, "0")).join("-");
}

/** So many days ago, as date fields write it. */
export function dayBefore(days: number): string {
  const date = new Date();
  date.setDate(date.getDate() - days);
  return toDayText(date);
}

/** "just now", "5 minutes ago", "yesterday", then the date. What has not passed in full doesn't count. */
export function formatAgo(time: Time, now: number = Date.now()): string {
  const ago = now - Number(time);
  if (ago < MINUTE_MS && ago > -MINUTE_MS) return "just now";
  if (Math.abs(ago) < HOUR_MS) return relative.format(-Math.trunc(ago / MINUTE_MS), "minute");
  if (Math.abs(ago) < DAY_MS) return relative.format(-Math.trunc(ago / HOUR_MS), "hour");
  if (Math.abs(ago) < 7 * DAY_MS) return relative.format(-countDays(time, now), "day");
  const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear();
  return isThisYear ? dayOfYear.format(time) : day.format(time);
}

/** "3 months ago", "2 years ago". */
export function formatLongAgo(time: Time, now: Time = Date.now()): string {
  const then = new Date(time);
  const today = new Date(now);
  const months = (today.getFullYear() - then.getFullYear()) * 12 + today.getMonth() - then.getMonth();
  const passed = months - Number(today.getDate() < then.getDate());
  return passed < 12
    ? inNumbers.format(-passed, "month")
    : inNumbers.format(-Math.trunc(passed / 12), "year");
}

/** Midnights between two times: who reads at breakfast calls the evening before yesterday. */
function countDays(time: Time, now: Time): number {
  const [start, end] = [new Date(time), new Date(now)].map((date) => date.setHours(0, 0, 0, 0));
  return Math.round((end! - start!) / DAY_MS);
}

/** "45 s", "3 min", "2 h 5 min". */
export function formatDuration(durationMs: number): string {
  if (durationMs < 1000) return "under a second";
  if (durationMs < 1.5 * MINUTE_MS) return `${Math.round(durationMs / 1000)} s`;
  const minutes = Math.round(durationMs / MINUTE_MS);
  if (minutes < 60) return `${minutes} min`;
  return minutes % 60 === 0 ? `${minutes / 60} h` : `${Math.floor(minutes / 60)} h ${minutes % 60} min`;
}
