import { countWords } from "../../../../../libs/count-words.ts";
import type { PdfExtractedPage, PdfPageExtraction } from "../../../shared/pdf/extract-pdf-pages.ts";
import type { PdfTextLine } from "../../../shared/pdf/pdf-text-line.ts";
import { classifyLine, type PdfLogicalKind, referenceHeightOf } from "./classify-pdf-line.ts";
import { joinPdfPieces, type PdfPiece } from "./join-pdf-pieces.ts";
import { normalizeIdentityText } from "./normalize-identity-text.ts";
import { findNumbersAtEdges } from "./page-numbers.ts";
import { PdfLayout } from "./pdf-layout.ts";
import { PdfWords } from "./pdf-words.ts";

/** A heading, an item of a list or a paragraph, as a reader sees it. */
export interface PdfLogicalBlock {
  readonly kind: PdfLogicalKind;
  readonly content: string;
  readonly sourcePageStart: number;
  readonly sourcePageEnd: number;
  readonly sourceTextItemCount: number;
  readonly lineCount: number;
  readonly wordCount: number;
  readonly characterCount: number;
  readonly headingLevel?: number;
  readonly listType?: "unordered" | "ordered";
  /** How deep lists lie in each other can't be seen. */
  readonly listLevel?: 0;
  readonly listMarker?: string;
  readonly lines: readonly PdfTextLine[];
  readonly sequence: number;
  /** What its first piece says, letter by letter. The block is named after it. */
  readonly namingText: string;
  /** How many earlier pieces say the same as the first one: a footer stands on each page. */
  readonly occurrenceIndex: number;
  readonly sourcePages: readonly number[];
}

interface NamedPiece extends PdfPiece {
  readonly namingText: string;
  readonly occurrenceIndex: number;
}

/** Puts the lines of a document together to what they were before it was laid out. */
export function blockifyPdfText({ pages }: Pick<PdfPageExtraction, "pages">): PdfLogicalBlock[] {
  const written = pages.flatMap(linesOf);
  const numbers = findNumbersAtEdges(written);
  // Names outlive each better way to read a document: updates and collections know texts by them. No number at the edge of
  // a page has ever been a part of them.
  const counts = new Map<string, number>();
  const texts = namePieces(cutIntoPieces(written.filter((line) => !numbers.all.has(line))), counts);
  const others = written.filter((line) => numbers.all.has(line) && !numbers.ofPages.has(line));
  const pieces = insertNumbers(texts, namePieces(others.map(toParagraph), counts), written);
  const readable = pieces.flatMap(takeReadable);
  const lines = readable.flatMap((piece) => piece.lines);
  const words = new PdfWords(lines);
  return joinPdfPieces(readable, new PdfLayout(lines)).map((piece, sequence) =>
    buildBlock(piece, sequence, words),
  );
}

function linesOf({
  lines,
  hasText,
  text,
  pageNumber,
  textItemCount,
}: PdfExtractedPage): readonly PdfTextLine[] {
  if (lines.length > 0 || !hasText) return lines;
  const pieces = text.split(/\n+/).map((piece) => piece.trim());
  return pieces
    .filter(Boolean)
    .map((piece) => ({
      pageNumber,
      text: piece,
      textItemCount,
      characterCount: piece.length,
      wordCount: countWords(piece),
    }));
}

function cutIntoPieces(lines: readonly PdfTextLine[]): PdfPiece[] {
  const layout = new PdfLayout(lines);
  const referenceHeight = referenceHeightOf(lines);
  const pieces: PdfPiece[] = [];
  let paragraph: PdfTextLine[] = [];
  const endParagraph = () => {
    if (paragraph.length > 0) pieces.push({ kind: "paragraph", lines: paragraph });
    paragraph = [];
  };
  for (const line of lines) {
    const classified = classifyLine(line, referenceHeight);
    if (classified.kind !== "paragraph") {
      endParagraph();
      pieces.push({ kind: classified.kind, lines: [line], classified });
      continue;
    }
    const previous = paragraph.at(-1);
    if (previous && layout.shouldStartNewParagraph(previous, line)) endParagraph();
    paragraph.push(line);
  }
  endParagraph();
  return pieces;
}

const toParagraph = (line: PdfTextLine): PdfPiece => ({ kind: "paragraph", lines: [line] });

/** Puts each number where it stands among the lines: between two texts, or within one that runs over the page. */
function insertNumbers(
  texts: readonly NamedPiece[],
  numbers: readonly NamedPiece[],
  lines: readonly PdfTextLine[],
): readonly NamedPiece[] {
  if (numbers.length === 0) return texts;
  const places = new Map(lines.map((line, index) => [line, index]));
  const placeOf = (line: PdfTextLine) => places.get(line)!;
  const pieces: NamedPiece[] = [];
  let next = 0;
  for (const text of texts) {
    const within: PdfTextLine[] = [];
    for (; next < numbers.length; next += 1) {
      const number = numbers[next]!;
      const place = placeOf(number.lines[0]!);
      if (place > placeOf(text.lines.at(-1)!)) break;
      if (place < placeOf(text.lines[0]!)) pieces.push(number);
      else within.push(...number.lines);
    }
    const inOrder = [...text.lines, ...within].sort((one, other) => placeOf(one) - placeOf(other));
    pieces.push(within.length > 0 ? { ...text, lines: inOrder } : text);
  }
  return [...pieces, ...numbers.slice(next)];
}

function namePieces(pieces: readonly PdfPiece[], counts: Map<string, number>): NamedPiece[] {
  return pieces.map((piece) => {
    const namingText = normalizeIdentityText(textsOf(piece).join(" "));
    const key = `${piece.kind}:${namingText}`;
    const occurrenceIndex = counts.get(key) ?? 0;
    counts.set(key, occurrenceIndex + 1);
    return { ...piece, namingText, occurrenceIndex };
  });
}

/** What a person reads of a piece, which may be nothing. */
function takeReadable(piece: NamedPiece): NamedPiece[] {
  if (piece.lines.every(({ readableText }) => readableText === undefined)) return [piece];
  const lines = piece.lines.flatMap((line) => {
    const { readableText: text = line.text } = line;
    return text === "" ? [] : { ...line, text };
  });
  const { classified } = piece;
  const text = lines[0]?.text ?? "";
  // What stands to the left of an item's sign may have been drawn after it.
  const listMarker = text.startsWith(classified?.listMarker ?? "") ? classified?.listMarker : undefined;
  // The sign of an item can be readable although its text isn't.
  const content = text.slice(listMarker?.length).trim();
  if (!content) return [];
  return [{ ...piece, lines, ...(classified && { classified: { ...classified, listMarker, content } }) }];
}

/** Without the marker of an item. */
function textsOf({ classified, lines: [first, ...others] }: PdfPiece): string[] {
  return [classified?.content ?? first!.text, ...others.map(({ text }) => text)];
}

function buildBlock(piece: NamedPiece, sequence: number, words: PdfWords): PdfLogicalBlock {
  const { kind, lines, namingText, occurrenceIndex } = piece;
  const { headingLevel, listType, listMarker } = piece.classified ?? {};
  const content = words.join(textsOf(piece));
  const sourcePages = [...new Set(lines.map(({ pageNumber }) => pageNumber))];
  return {
    kind,
    content,
    // They come in the order of the pages.
    sourcePageStart: sourcePages[0]!,
    sourcePageEnd: sourcePages.at(-1)!,
    sourceTextItemCount: lines.reduce((sum, { textItemCount }) => sum + textItemCount, 0),
    lineCount: lines.length,
    wordCount: countWords(content),
    characterCount: content.length,
    ...(headingLevel !== undefined && { headingLevel }),
    ...(listType && { listType, listLevel: 0 }),
    ...(listMarker !== undefined && { listMarker }),
    lines,
    sequence,
    namingText,
    occurrenceIndex,
    sourcePages,
  };
}
