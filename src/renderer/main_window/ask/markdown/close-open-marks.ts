const FENCE = /^ {0,3}(?:```|~~~)/gm;
/** A link whose address is still on its way, or a citation whose end is. */
const OPEN_LINK = /!?\[([^\][]*)\]\([^()\s]*$/;
const OPEN_CITATION = /\[\s*(?:(?:[SBN]|src_)\d*[\s,;]*)*$/;
const OPEN_TOKEN = /\{\{?[a-z]*:?\d*\}?$/;

/** The text as it will probably go on, so that nobody sees its marks come and turn into something else. */
export function closeOpenMarks(text: string): string {
  const isCode = (text.match(FENCE)?.length ?? 0) % 2 === 1;
  if (isCode) return text;
  const lineStart = text.lastIndexOf("\n\n") + 1;
  const line = cutOpenFormula(text.slice(lineStart))
    .replace(OPEN_LINK, "$1")
    .replace(OPEN_CITATION, "")
    .replace(OPEN_TOKEN, "");
  return text.slice(0, lineStart) + closeMark(closeMark(line, "`"), "**");
}

/** No half of a formula can be drawn. */
function cutOpenFormula(line: string): string {
  const start = Math.max(line.lastIndexOf("\\["), line.lastIndexOf("\\("));
  if (start >= 0 && !/\\[\])]/.test(line.slice(start))) return line.slice(0, start);
  return isOpen(line, "$$") ? line.slice(0, line.lastIndexOf("$$")) : line;
}

function closeMark(line: string, mark: string): string {
  if (!isOpen(line, mark)) return line;
  const written = line.trimEnd();
  // Nothing stands behind it yet.
  return written.endsWith(mark) ? written.slice(0, -mark.length) : written + mark;
}

const isOpen = (line: string, mark: string): boolean => line.split(mark).length % 2 === 0;
