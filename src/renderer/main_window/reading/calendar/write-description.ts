const MARKUP = /<(?:a|b|br|div|i|li|ol|p|span|strong|u|ul)\b[^<>]*>/i;
const LINE_ENDS = /<br\b[^<>]*>|<\/(?:p|div|li)>/gi;

/** Google writes descriptions as HTML, others as plain text. */
export function writeDescription(text: string): string {
  if (!MARKUP.test(text)) return text;
  // Nothing in such a document runs or is loaded.
  const { body } = new DOMParser().parseFromString(text.replace(LINE_ENDS, "$&\n"), "text/html");
  return body.textContent.trim();
}
