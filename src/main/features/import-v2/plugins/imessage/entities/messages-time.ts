const SECONDS_FROM_1970_TO_2001 = 978_307_200;
const NANOSECONDS_PER_SECOND = 1e9;
/** Databases from before 2017 count seconds. This many nanoseconds pass within the first minutes of 2001. */
const FIRST_NANOSECONDS = 1e11;

/** The seconds since 1970 of a time in the database; none for a missing one. */
export function toUnixSeconds(value: number | null | undefined): number | undefined {
  if (!value || !Number.isFinite(value)) return undefined;
  const seconds = Math.abs(value) < FIRST_NANOSECONDS ? value : value / NANOSECONDS_PER_SECOND;
  return seconds + SECONDS_FROM_1970_TO_2001;
}

export function convertTimestamp(value: number | null | undefined): Date | undefined {
  const seconds = toUnixSeconds(value);
  const date = seconds === undefined ? undefined : new Date(seconds * 1000);
  return date && Number.isFinite(date.getTime()) ? date : undefined;
}
