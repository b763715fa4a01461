/** What some programs write before a mail that is answered, and with which all of that mail follows. */
const ORIGINAL_MESSAGE =
  /^-{2,} ?(?:original message|ursprüngliche nachricht|message d'origine|mensaje original) ?-{2,}/i;
/** Who wrote it and when, which may stand below a line such as "---------- Forwarded message ---------". */
const HEAD =
  /^(?:[-_]{5,}[^\n]*\n)?\W*(?:from|von|de|da|van)\W*:.*\n(?:.*\n){0,2}\W*(?:sent|date|gesendet|datum|envoyé|enviado|fecha|data|inviato|verzonden)\W*:/i;
const FORWARDED = /^-{5,} *\p{L}/u;

/** Whether a paragraph of a mail begins another one: all from there on was written by somebody else. */
export const beginsOtherMail = (text: string): boolean => ORIGINAL_MESSAGE.test(text) || HEAD.test(text);

/** Such a mail is passed on, and is what there is to read. */
export const isPassedOn = (text: string): boolean => FORWARDED.test(text) && !ORIGINAL_MESSAGE.test(text);

export const isQuotedLine = (line: string): boolean => line.startsWith(">");
