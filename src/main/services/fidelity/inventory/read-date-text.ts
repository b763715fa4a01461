const ISO_DATE = /^\d{4}-\d{2}/;
const MAIL_DATE = /^(?:[a-z]{3,9},?\s+)?\d{1,2}\s+[a-z]{3}/i;

/** The milliseconds that a written date means. A date alone is midnight UTC, a time without an offset is local. */
export function readDateText(text: string): number | undefined {
  const date = text.trim();
  // The engine would also find a date in "Draft 3".
  if (!ISO_DATE.test(date) && !MAIL_DATE.test(date)) return undefined;
  const time = Date.parse(date);
  return Number.isNaN(time) ? undefined : time;
}
