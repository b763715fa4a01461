export interface LocalDay {
  /** The midnight before, in epoch milliseconds. */
  readonly start: number;
  /** The next midnight. */
  readonly end: number;
}

/** The calendar day of a moment, where the user is. Some days have 23 hours, and some 25. */
export function localDayOf(time: number): LocalDay {
  const date = new Date(time);
  const midnightAfter = (days: number) =>
    new Date(date.getFullYear(), date.getMonth(), date.getDate() + days).getTime();
  return { start: midnightAfter(0), end: midnightAfter(1) };
}
