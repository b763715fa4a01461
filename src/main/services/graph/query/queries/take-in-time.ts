import { OutOfTimeError } from "../time-limit.ts";

/** What has been found by the time that there is enough of it, or that the time is up: then it is truncated. */
export function takeInTime<Row>(rows: Iterable<Row>, limit: number): { found: Row[]; truncated: boolean } {
  const found: Row[] = [];
  try {
    for (const row of rows) {
      found.push(row);
      if (found.length >= limit) return { found, truncated: true };
    }
    return { found, truncated: false };
  } catch (error) {
    if (error instanceof OutOfTimeError) return { found, truncated: true };
    throw error;
  }
}
