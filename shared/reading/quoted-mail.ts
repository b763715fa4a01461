/** What some programs write before a mail that is answered, and with which all of that mail follows. */
const ORIGINAL_MESSAGE =
  /^-{2,} ?(?:original message|ursprüngliche nachricht|message d'origine|mensaje original) ?-{2,}/i;
const FROM = "(?:from|von|de|da|van)";
const DATE = "(?:sent|date|gesendet|datum|envoyé|enviado|fecha|data|inviato|verzonden)";
const SUBJECT = "(?:subject|betreff|objet|sujet|asunto|assunto|oggetto|onderwerp)";
/**
 * Who wrote it and when, or what it is about and who wrote it. This may stand below a line such as "---------- Forwarded
 * message ---------".
 */
const HEAD = new RegExp(
  String.raw`^(?:[-_]{5,}[^\n]*\n)?\W*(?:${FROM}\W*:.*\n(?:.*\n){0,2}\W*${DATE}|${SUBJECT}\W*:.*\n(?:.*\n){0,3}\W*${FROM})\W*:`,
  "i",
);
const FORWARDED = /^-{5,} *\p{L}/u;

/** Whether a paragraph of a mail begins another one: all from there on was written by somebody else. */
export const beginsOtherMail = (text: string): boolean => ORIGINAL_MESSAGE.test(text) || HEAD.test(text);

/** Such a mail is passed on, and is what there is to read. */
export const isPassedOn = (text: string): boolean => FORWARDED.test(text) && !ORIGINAL_MESSAGE.test(text);

export const isQuotedLine = (line: string): boolean => line.startsWith(">");
