import type { PlainRecord } from "../../../../../shared/values.ts";

/** How answers write the time of a block whose source doesn't tell it. Models would take it for a date. */
const NO_TIME = new Date(0).toISOString();
const TIMES: readonly string[] = ["ctime", "mtime", "createdAt", "modifiedAt"];

function isKnownTime(time: unknown): boolean {
  return Boolean(time) && time !== NO_TIME;
}

/** What an answer tells of a block, without times that nobody knows. */
export function withKnownTimes(block: PlainRecord): PlainRecord {
  return Object.fromEntries(
    Object.entries(block).filter(([name, value]) => !TIMES.includes(name) || isKnownTime(value)),
  );
}
