import type { PDFPageProxy } from "pdfjs-dist";

type ReadItem = Awaited<ReturnType<PDFPageProxy["getTextContent"]>>["items"][number];

/** A piece of text at its place on the page. */
export interface PdfTextItem {
  readonly text: string;
  readonly x?: number;
  readonly y?: number;
  readonly width?: number;
  readonly height?: number;
  readonly fontName?: string;
  /** The document ends a line here. */
  readonly hasEol: boolean;
  readonly isWhitespace: boolean;
}

const LEAST_GAP = 1.5;
const LEAST_GAP_PER_HEIGHT = 0.2;

/** Nothing for an item that neither has text nor ends a line. */
export function normalizeTextItem(item: ReadItem): PdfTextItem | undefined {
  const { str, hasEOL, transform, width, height, fontName } = item as Partial<
    Extract<ReadItem, { str: string }>
  >;
  const text = typeof str === "string" ? str.replace(/\s+/g, " ") : "";
  const hasEol = hasEOL === true;
  if (text === "" && !hasEol) return undefined;
  const isWhitespace = text.trim() === "";
  return { text, x: transform?.[4], y: transform?.[5], width, height, fontName, hasEol, isWhitespace };
}

/** Whether two neighbours in a line are different words although no space is written between them. */
export function shouldInsertSyntheticSpace(
  previous: PdfTextItem | undefined,
  next: PdfTextItem,
  gap = (next.x ?? Number.NaN) - (previous?.x ?? Number.NaN) - (previous?.width ?? Number.NaN),
): boolean {
  if (!previous || previous.text.endsWith(" ") || next.text.startsWith(" ")) return false;
  if (previous.isWhitespace || next.isWhitespace) return false;
  if (/^[,.;:!?%)}\]”’]/.test(next.text) || /[([{#]$/.test(previous.text)) return false;
  const height = Math.max(previous.height ?? 0, next.height ?? 0);
  return Number.isFinite(gap) && gap > Math.max(LEAST_GAP, LEAST_GAP_PER_HEIGHT * height);
}
