import { countWords } from "../../../../../libs/count-words.ts";
import type { PdfTextLine } from "../../../shared/pdf/pdf-text-line.ts";

export type PdfLogicalKind = "heading" | "list_item" | "paragraph";

export interface PdfLineClassification {
  readonly kind: PdfLogicalKind;
  readonly content: string;
  readonly line: PdfTextLine;
  readonly headingLevel?: number;
  readonly listType?: "unordered" | "ordered";
  readonly listMarker?: string | undefined;
}

const UNORDERED_LIST_MARKER = /^([•◦▪▫‣⁃●○■□▸►➢✓\uF0A7\uF0B7])\s*(.+)$/s;
const DASH_LIST_MARKER = /^([-–—])\s+(.+)$/s;
const ORDERED_LIST_MARKER = /^(\(?\d{1,3}[.)])\s+(.+)$/s;
// "M. Curie" begins no list.
const LETTER_LIST_MARKER = /^(\(?[a-zA-Z]\)|[a-z]\.)\s+(.+)$/s;
const ROMAN_LIST_MARKER = /^(\(?(?:[ivx]{1,6}|[IVX]{1,6})[.)])\s+(.+)$/s;

const HEADING = { leastChars: 3, mostChars: 120, mostWords: 12, timesReferenceHeight: 1.15 };

/** The height of most of a document's text; none when the document doesn't tell any. */
export function referenceHeightOf(lines: readonly PdfTextLine[]): number | undefined {
  const heights = Float64Array.from(lines.flatMap(({ maxHeight = 0 }) => (maxHeight > 0 ? maxHeight : [])));
  return heights.sort()[Math.floor(heights.length / 2)];
}

export function classifyLine(line: PdfTextLine, referenceHeight: number | undefined): PdfLineClassification {
  const text = line.text.trim();
  const unordered = UNORDERED_LIST_MARKER.exec(text) ?? DASH_LIST_MARKER.exec(text);
  const item =
    unordered ??
    ORDERED_LIST_MARKER.exec(text) ??
    LETTER_LIST_MARKER.exec(text) ??
    ROMAN_LIST_MARKER.exec(text);
  if (item) {
    const [, listMarker = "", content = ""] = item;
    const listType = unordered ? "unordered" : "ordered";
    return { kind: "list_item", content: content.trim(), line, listType, listMarker };
  }
  if (isHeadingLine(text, line, referenceHeight))
    return { kind: "heading", content: text, line, headingLevel: 1 };
  return { kind: "paragraph", content: text, line };
}

function isHeadingLine(
  text: string,
  { maxHeight }: PdfTextLine,
  referenceHeight: number | undefined,
): boolean {
  const { leastChars, mostChars, mostWords, timesReferenceHeight } = HEADING;
  if (text.length < leastChars || text.length > mostChars || /[.!?;,]$/.test(text)) return false;
  if (countWords(text) > mostWords || maxHeight === undefined || referenceHeight === undefined) return false;
  return maxHeight >= timesReferenceHeight * referenceHeight;
}
