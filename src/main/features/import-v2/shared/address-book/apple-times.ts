const SECONDS_FROM_1970_TO_2001 = 978_307_200;

/** Core Data counts seconds from the beginning of 2001, in UTC. */
export function coreDataTimestampToDate(seconds: number | null | undefined): Date | undefined {
  if (seconds === null || seconds === undefined) return undefined;
  const date = new Date((seconds + SECONDS_FROM_1970_TO_2001) * 1000);
  return Number.isFinite(date.getTime()) ? date : undefined;
}

/** The phone's address book counts in the same way. */
export const abPersonTimestampToDate = coreDataTimestampToDate;
