const ZONE = /:\d\d(?:[.,]\d+)?\s*(?:Z|(?:UTC|GMT)(?:[+-]\d\d:?\d\d)?|[+-]\d\d:?\d\d)(?:\s*\(.*\))?$/i;
const YEAR = /\d{4}/;

/** A time as people write it. One without a zone is in UTC: else every note would change when its owner travels. */
export function parseNoteDate(value: unknown): Date | undefined {
  const text = String(value ?? "").trim();
  if (!YEAR.test(text)) return undefined;
  const date = new Date(ZONE.test(text) ? text : `${text.replace(/^(\d{4}-\d\d-\d\d)T/, "$1 ")} UTC`);
  return Number.isNaN(date.getTime()) ? undefined : date;
}
