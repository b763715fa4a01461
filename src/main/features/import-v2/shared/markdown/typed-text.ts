/** A paragraph of a text that is no markdown but for its fenced code, or such code with its fences. */
export interface TypedPart {
  readonly text: string;
  /** Of code, the word behind its fence. */
  readonly language: string | null;
  /** A blank line stands before it. */
  readonly isApart: boolean;
}

/** As many as can be handled one by one; the paragraphs of a longer text are taken together. */
const MAX_PARTS = 2000;
/** A long paragraph is cut at the end of a line. */
const MAX_PART_LENGTH = 20_000;
/** No window shows longer code or a longer line in one piece. */
const MAX_WHOLE_LENGTH = 1_000_000;
const FENCE = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})\s*(\S*)/;

/** Cuts what a person or a program wrote, without a change to any of its lines. Its code may be text like all else. */
export function cutTypedText(text: string, { hasCode = true } = {}): TypedPart[] {
  const parts: TypedPart[] = [];
  const leastLength = text.length / MAX_PARTS;
  let start: number | null = null;
  let fence: { readonly marks: string; readonly language: string } | null = null;
  let isApart = false;

  const endPart = (end: number) => {
    if (start === null) return;
    const part = text.slice(start, end).trimEnd();
    const isWhole = part.length <= (fence ? MAX_WHOLE_LENGTH : MAX_PART_LENGTH);
    const language = isWhole && fence ? fence.language : null;
    for (const piece of isWhole ? [part] : cutLongPart(part)) {
      parts.push({ text: piece, language, isApart });
      isApart = false;
    }
    [start, fence, isApart] = [null, null, false];
  };

  for (let lineStart = 0, next = 0; lineStart < text.length; lineStart = next) {
    const lineEnd = text.indexOf("\n", lineStart);
    next = lineEnd < 0 ? text.length : lineEnd + 1;
    const line = text.slice(lineStart, next).trimEnd();
    if (fence) {
      if (closes(line, fence.marks)) endPart(next);
      continue;
    }
    const [, marks, language = ""] = (hasCode && FENCE.exec(line)) || [];
    if (marks) {
      endPart(lineStart);
      [start, fence] = [lineStart, { marks, language }];
    } else if (line !== "") {
      start ??= lineStart;
    } else if (start === null || lineStart - start >= leastLength) {
      endPart(lineStart);
      isApart = parts.length > 0;
    }
  }
  endPart(text.length);
  return parts;
}

/** Pieces of a text that is too long to be shown as one, cut at the ends of lines where there are any. */
export function* cutLongPart(text: string): Iterable<string> {
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = endOfPiece(text, start);
    yield text.slice(start, end).trimEnd();
  }
}

function endOfPiece(text: string, start: number): number {
  const limit = start + MAX_PART_LENGTH;
  if (limit >= text.length) return text.length;
  const piece = text.slice(start, limit);
  const lineEnd = piece.lastIndexOf("\n");
  if (lineEnd > 0) return start + lineEnd + 1;
  const restOfLine = text.slice(limit, start + MAX_WHOLE_LENGTH).indexOf("\n");
  if (restOfLine >= 0) return limit + restOfLine + 1;
  if (text.length - start <= MAX_WHOLE_LENGTH) return text.length;
  const blank = piece.lastIndexOf(" ");
  return blank > 0 ? start + blank + 1 : limit;
}

function closes(line: string, fence: string): boolean {
  const marks = line.trimStart();
  return marks.length >= fence.length && marks === fence[0]!.repeat(marks.length);
}
