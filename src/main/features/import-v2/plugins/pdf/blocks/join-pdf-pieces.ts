import type { PdfTextLine } from "../../../shared/pdf/pdf-text-line.ts";
import type { PdfLineClassification, PdfLogicalKind } from "./classify-pdf-line.ts";
import { ListNumbers } from "./list-numbers.ts";
import { beginsLeftOf, endsSentence, endsWithinSentence, type PdfLayout } from "./pdf-layout.ts";
import { endsWithinWord } from "./pdf-words.ts";

/** Lines that stand together. A text can have several. */
export interface PdfPiece {
  readonly kind: PdfLogicalKind;
  readonly lines: readonly PdfTextLine[];
  /** Of a single line that is a heading or begins an item. */
  readonly classified?: PdfLineClassification;
}

/** Joins what was cut although it is one text. The whole is what its first piece was, and keeps that one's facts. */
export function joinPdfPieces<Piece extends PdfPiece>(pieces: readonly Piece[], layout: PdfLayout): Piece[] {
  const joined: (Piece & { readonly lines: PdfTextLine[] })[] = [];
  const numbers = new ListNumbers();
  let isTorn = false;
  for (const piece of pieces) {
    const whole = joined.at(-1);
    const { listMarker } = piece.classified ?? {};
    const isItem = numbers.beginsItem(listMarker);
    const count: number = whole ? countBelonging(whole, piece, layout, { isItem, isTorn }) : 0;
    for (const line of piece.lines.slice(0, count)) whole!.lines.push(line);
    isTorn = count > 0 && piece.kind === "list_item";
    if (count === 0) numbers.note(listMarker);
    if (count < piece.lines.length) joined.push({ ...piece, lines: piece.lines.slice(count) });
  }
  return joined;
}

/** How many lines of a piece still belong to the text before it. */
function countBelonging(
  whole: PdfPiece,
  piece: PdfPiece,
  layout: PdfLayout,
  { isItem, isTorn }: Readonly<Record<"isItem" | "isTorn", boolean>>,
): number {
  const last = whole.lines.at(-1)!;
  const first = piece.lines[0]!;
  const all = piece.lines.length;
  // A line such as "12. March 1990" tears the paragraph in which it stands.
  if (piece.kind === "list_item") {
    return !isItem && whole.kind !== "heading" && layout.runsOn(last, first) ? all : 0;
  }
  if (whole.kind === "list_item" && piece.kind === "paragraph") {
    return countItemLines(whole.lines, piece.lines, layout);
  }
  const isRest = isTorn && piece.kind === "paragraph" && layout.runsOn(last, first);
  return isRest || endsWithinWord(last.text, first.text) ? all : 0;
}

/** How many lines of a paragraph continue the item above it. */
function countItemLines(
  item: readonly PdfTextLine[],
  lines: readonly PdfTextLine[],
  layout: PdfLayout,
): number {
  const marked = item[0]!;
  const last = item.at(-1)!;
  const first = lines[0]!;
  const isSplit = endsWithinWord(last.text, first.text);
  // Of some clauses, only the first line is indented.
  const isIndented = beginsLeftOf(first, marked) && (isSplit || endsWithinSentence(last, first));
  for (const [index, line] of lines.entries()) {
    const previous = lines[index - 1] ?? last;
    const isWithin = index === 0 ? isSplit : endsWithinSentence(previous, line);
    if (!isWithin && !runsOverPage(marked, previous, line) && !layout.runsOn(previous, line)) return index;
    if (isIndented || !beginsLeftOf(line, marked)) continue;
    // Paragraphs can begin with an indented line as well: the one above.
    return endsSentence(previous) ? index : Math.max(0, index - 1);
  }
  return lines.length;
}

/** Below its marker's line, the lines of an item are often indented. What stands at the top of each page is not. */
function runsOverPage(marked: PdfTextLine, previous: PdfTextLine, line: PdfTextLine): boolean {
  const isAligned = !beginsLeftOf(previous, line) && !beginsLeftOf(line, previous);
  const isIndented = isAligned && beginsLeftOf(marked, line);
  return previous.pageNumber !== line.pageNumber && isIndented && !endsSentence(previous);
}
