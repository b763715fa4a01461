/** A month, a quarter or a year, or any other time. */
export interface TimeSpan {
  readonly start: Date;
  /** The beginning of what follows. */
  readonly end: Date;
}

/** More can't be told apart, and fewer show no course. */
const MOST_SPANS = 24;
const FEWEST_SPANS = 12;

/** The months since a time, or the quarters or years where these are too many. The present one comes last. */
export function spansSince(first: Date, now = new Date()): TimeSpan[] {
  const countSpans = (months: number) => indexOfSpan(now, months) - indexOfSpan(first, months) + 1;
  const months = [1, 3].find((length) => countSpans(length) <= MOST_SPANS) ?? 12;
  const count = Math.min(MOST_SPANS, Math.max(FEWEST_SPANS, countSpans(months)));
  const startOf = (index: number) => new Date(0, (indexOfSpan(now, months) - count + 1 + index) * months);
  return Array.from({ length: count }, (_, index) => ({ start: startOf(index), end: startOf(index + 1) }));
}

/** Counted from 1900, where months without a year begin. */
function indexOfSpan(date: Date, months: number): number {
  return Math.floor(((date.getFullYear() - 1900) * 12 + date.getMonth()) / months);
}

/** Where one stops when looking back: at this day of earlier months and years. */
const STOPS_MONTHS_AGO = [1, 3, 6, ...Array.from({ length: 20 }, (_, index) => (index + 1) * 12)];

/** The times between these stops, as far back as anything was written. */
export function spansLookingBack(first: Date, now = new Date()): TimeSpan[] {
  const stops = STOPS_MONTHS_AGO.map((monthsAgo) => {
    const year = now.getFullYear();
    const month = now.getMonth() - monthsAgo;
    // Some months end before this day.
    const lastDay = new Date(year, month + 1, 0).getDate();
    return new Date(year, month, Math.min(now.getDate(), lastDay) + 1);
  });
  return stops
    .map((end, index) => ({ start: stops[index + 1] ?? first, end }))
    .filter(({ end }) => end > first);
}
