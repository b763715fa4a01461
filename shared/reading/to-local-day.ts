const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * Some sources know only a day, which is stored as its first moment in UTC: west of Greenwich that was still the evening
 * before. Gives the first moment of the same day here; any other time stays.
 */
export function toLocalDay(time: number): number {
  if (time === 0 || time % DAY_MS !== 0) return time;
  const day = new Date(time);
  return new Date(day.getUTCFullYear(), day.getUTCMonth(), day.getUTCDate()).getTime();
}
