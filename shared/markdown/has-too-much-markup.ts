/** The time of the markdown parser grows with the square of the marks in one paragraph; ten thousand take seconds. */
const MAX_MARKS_PER_PARAGRAPH = 10_000;

const MARKS = /[*_~`[\]]/g;
const FENCE = /^\s*(?:```[^`]*$|~~~)/;
/** Each item of a list and each row of a table is a text of its own. */
const ITEM_OR_ROW = /^[\s>]*(?:[-+*]\s|\d{1,9}[.)]\s|\|)/;

/** Whether a text would hold up an import. It is no text for reading then, but the output of some program. */
export function hasTooMuchMarkup(text: string): boolean {
  if (text.length <= MAX_MARKS_PER_PARAGRAPH) return false;
  let marks = 0;
  let isCode = false;
  for (const line of text.split("\n")) {
    const isFence = FENCE.test(line);
    if (isFence) isCode = !isCode;
    if (isFence || isCode || line.trim() === "" || ITEM_OR_ROW.test(line)) marks = 0;
    if (!isFence && !isCode) marks += line.match(MARKS)?.length ?? 0;
    if (marks > MAX_MARKS_PER_PARAGRAPH) return true;
  }
  return false;
}
