const ZONE = /:\d\d(?:[.,]\d+)?\s*(?:Z|(?:UTC|GMT)(?:[+-]\d\d:?\d\d)?|[+-]\d\d:?\d\d)(?:\s*\(.*\))?$/i;
const YEAR = /\d{4}/;
/** With points, the day comes first; with slashes, the parser of dates expects the month there. */
const WITH_POINTS = /(?<![\d.])(\d\d?)\.\s?(0?[1-9]|1[0-2])\.\s?(\d{4})(?!\d)/;
const WITHOUT_SIGNS = /^(\d{4})(\d\d)(\d\d)(?!\d)/;

/** A time as people write it. One without a zone is in UTC: else every note would change when its owner travels. */
export function parseNoteDate(value: unknown): Date | undefined {
  const text = String(value ?? "")
    .trim()
    .replace(WITH_POINTS, "$2/$1/$3")
    .replace(WITHOUT_SIGNS, "$1-$2-$3");
  if (!YEAR.test(text)) return undefined;
  const date = new Date(ZONE.test(text) ? text : `${text.replace(/^(\d{4}-\d\d-\d\d)T/, "$1 ")} UTC`);
  return Number.isNaN(date.getTime()) ? undefined : date;
}
