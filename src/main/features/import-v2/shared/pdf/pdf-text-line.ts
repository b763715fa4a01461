import { countWords } from "../../../../libs/count-words.ts";
import { joinItems } from "./join-items.ts";
import { isReadFromRight } from "./order-items.ts";
import { type PdfTextItem, shouldInsertSyntheticSpace } from "./pdf-text-item.ts";

export interface PdfTextLine {
  readonly pageNumber: number;
  /** In the order in which it was drawn. Updates and collections know texts by it, so it never changes. */
  readonly text: string;
  /** What a person reads on the page, where that is something else. */
  readonly readableText?: string;
  /** Without those that are only white space. */
  readonly textItemCount: number;
  readonly characterCount: number;
  readonly wordCount: number;
  readonly x?: number;
  /** Where its last letter ends. */
  readonly endX?: number;
  readonly y?: number;
  readonly maxHeight?: number;
  readonly fontName?: string;
}

/** What can be read of an item. */
export type ReadItem = (item: PdfTextItem) => PdfTextItem;

/** The lines of a page that have text, in the order of the document. */
export function buildLines(
  pageNumber: number,
  items: readonly PdfTextItem[],
  readItem?: ReadItem,
): PdfTextLine[] {
  const lines: PdfTextItem[][] = [];
  let previous: PdfTextItem | undefined;
  for (const item of items) {
    if (!previous || previous.hasEol || standsApart(previous, item)) lines.push([]);
    lines.at(-1)!.push(item);
    previous = item;
  }
  const isFromRight = isReadFromRight(items);
  return lines
    .map((line) => buildLine(pageNumber, line, readItem, isFromRight))
    .filter(({ text }) => text !== "");
}

export function buildLine(
  pageNumber: number,
  items: readonly PdfTextItem[],
  readItem: ReadItem = (item) => item,
  isPageFromRight = false,
): PdfTextLine {
  const text = trimBlanks(joinAsDrawn(items));
  const readableText = trimBlanks(joinItems(items.map(readItem), isPageFromRight));
  const written = items.filter(({ isWhitespace }) => !isWhitespace);
  const { x, y, fontName } = written[0] ?? items[0] ?? {};
  return {
    pageNumber,
    text,
    ...(readableText !== text && { readableText }),
    textItemCount: written.length,
    characterCount: text.length,
    wordCount: countWords(text),
    x,
    y,
    fontName,
    endX: greatestOf(written.map((item) => (item.x ?? Number.NaN) + (item.width ?? Number.NaN))),
    maxHeight: greatestOf(items.map(({ height }) => height)),
  };
}

const joinAsDrawn = (items: readonly PdfTextItem[]): string =>
  items
    .map((item, index) => (shouldInsertSyntheticSpace(items[index - 1], item) ? ` ${item.text}` : item.text))
    .join("");

const trimBlanks = (text: string): string => text.replace(/\s+/g, " ").trim();

/** Nothing when none is known. */
function greatestOf(numbers: readonly (number | undefined)[]): number | undefined {
  return numbers.reduce<number | undefined>(
    (most, number = Number.NaN) => (Number.isNaN(number) ? most : Math.max(number, most ?? number)),
    undefined,
  );
}

/**
 * The text of a drawing or a footer that the page embeds follows the page's own without an end of line. Upright text
 * also moves up or down, but goes on where the previous item ends.
 */
function standsApart(previous: PdfTextItem, next: PdfTextItem): boolean {
  if (next.isWhitespace) return false;
  const across = distance(previous.x, next.x);
  const along = distance(previous.y, next.y);
  const height = Math.max(previous.height ?? 0, next.height ?? 0);
  const goesOnUpright = across < height && Math.abs(along - (previous.width ?? 0)) < height;
  return along > height && !goesOnUpright;
}

function distance(from = Number.NaN, to = Number.NaN): number {
  return Math.abs(to - from);
}
