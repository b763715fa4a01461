const ISO_DATE = /^\d{4}-\d{2}/;
const MAIL_DATE = /^(?:[a-z]{3,9},?\s+)?\d{1,2}\s+[a-z]{3}/i;
const ZONE = /:\d{2}(?:[.,]\d+)?\s*(?:(?![AP]M)[A-Z]{1,4}|(?:GMT|UTC)?[+-]\d{2}:?\d{2})(?:\s*\(.*\))?$/i;

/**
 * The milliseconds that a written date means. One without a zone is in UTC, as importers read it: else an analysis would
 * find other times wherever its owner travels.
 */
export function readDateText(text: string): number | undefined {
  const date = text.trim();
  // The engine would also find a date in "Draft 3".
  if (!ISO_DATE.test(date) && !MAIL_DATE.test(date)) return undefined;
  const time = Date.parse(ZONE.test(date) ? date : `${date.replace(/(\d)T(\d)/, "$1 $2")} UTC`);
  return Number.isNaN(time) ? undefined : time;
}
