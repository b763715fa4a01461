export interface LocalDay {
  /** The midnight before, in epoch milliseconds. */
  readonly start: number;
  /** The next midnight. */
  readonly end: number;
}

/** When the calendar month of a moment began, where the user is. */
export function startOfMonth(time: number): number {
  const date = new Date(time);
  return new Date(date.getFullYear(), date.getMonth()).getTime();
}

/** The calendar day of a moment, where the user is. Some days have 23 hours, and some 25. */
export function localDayOf(time: number): LocalDay {
  const date = new Date(time);
  const midnightAfter = (days: number) =>
    new Date(date.getFullYear(), date.getMonth(), date.getDate() + days).getTime();
  return { start: midnightAfter(0), end: midnightAfter(1) };
}
