const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * Some sources know only a day, which is stored as its first moment in UTC: west of Greenwich that was still the evening
 * before. Gives the first moment of the same day here; any other time stays, and so does 0, which stands for none.
 */
export const toLocalDay = (time: number): number => (time === 0 ? time : toLocalDayOfKnownTime(time));

/** Whether it may stand for a day. */
export const isDay = (time: number): boolean => time % DAY_MS === 0;

/** The same where a time is known, even if it is the beginning of 1970. */
export function toLocalDayOfKnownTime(time: number): number {
  if (!isDay(time)) return time;
  const day = new Date(time);
  const here = new Date(2000, 0);
  here.setFullYear(day.getUTCFullYear(), day.getUTCMonth(), day.getUTCDate());
  return here.getTime();
}
