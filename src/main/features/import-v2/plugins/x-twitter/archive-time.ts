/** "Sat Sep 10 01:52:13 +0000 2022", as posts have it, or the ISO form of messages. */
const FORMS = [
  /^[A-Z][a-z]{2} [A-Z][a-z]{2} \d{1,2} \d\d:\d\d:\d\d [+-]\d{4} \d{4}$/,
  /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?(Z|[+-]\d\d:?\d\d)$/,
];

/** What the archive doesn't tell, or not readably, is null. Any other text would be taken for some local time. */
export function readArchiveTime(text: string | null | undefined): Date | null {
  if (!text || !FORMS.some((form) => form.test(text))) return null;
  const time = new Date(text);
  return Number.isNaN(time.getTime()) ? null : time;
}

export const twitterDateToIso = (text: string | null | undefined): string | undefined =>
  readArchiveTime(text)?.toISOString();
