/** The time of the markdown parser grows with the square of the marks in one paragraph; ten thousand take seconds. */
const MAX_MARKS_PER_PARAGRAPH = 10_000;
const MAX_CHARACTERS = 2_000_000;

const MARKS = /[*_~`[\]]/g;
const FENCE = /^\s*(?:```[^`]*$|~~~)/;

/** Whether a text would hold up an import. It is no text for reading then, but the output of some program. */
export function hasTooMuchMarkup(text: string): boolean {
  if (text.length <= MAX_MARKS_PER_PARAGRAPH) return false;
  if (text.length > MAX_CHARACTERS) return true;
  let marks = 0;
  let isCode = false;
  for (const line of text.split("\n")) {
    const isFence = FENCE.test(line);
    if (isFence) isCode = !isCode;
    if (isFence || isCode || line.trim() === "") marks = 0;
    else marks += line.match(MARKS)?.length ?? 0;
    if (marks > MAX_MARKS_PER_PARAGRAPH) return true;
  }
  return false;
}
