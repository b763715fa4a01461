const TIMESTAMP = /^(\d{4})(\d{2})(\d{2})T(\d{2})(\d{2})(\d{2})Z$/;

/** Reads a time such as `20240131T235959Z`. */
export function parseEnexTimestamp(text: string): Date {
  const [year, month, day, hour, minute, second] = (TIMESTAMP.exec(text) ?? []).slice(1).map(Number);
  if (year === undefined) throw new Error(`Invalid ENEX timestamp: ${text}`);
  const time = new Date(0);
  // Not `Date.UTC`, which takes the years before 100 for those of the last century.
  time.setUTCFullYear(year, month! - 1, day);
  time.setUTCHours(hour!, minute, second);
  return time;
}
