/*
 * Opens a PDF, reads its pages one after another and adds up items, characters and words, with
 * optional limits on them. The items of a page are normalized, put together into lines, and these
 * into the text of the page. A first pass shows every item to a shared `PdfFonts`; if that finds
 * fonts that don't say all their letters, a second pass reads all pages again with what it has
 * gathered. Page, document and loading task are released in `finally` blocks, from the inside out.
 */
import type { PDFDocumentProxy } from "pdfjs-dist";
import { countWords } from "../../../../libs/count-words.ts";
import { openPdf } from "./open-pdf.ts";
import { PdfExtractionLimitError, type PdfExtractionLimits } from "./pdf-extraction-limit-error.ts";
import { PdfFonts } from "./pdf-fonts.ts";
import { normalizeTextItem, type PdfTextItem } from "./pdf-text-item.ts";
import { buildLines, type PdfTextLine, type ReadItem } from "./pdf-text-line.ts";

export interface PdfExtractionOptions {
  readonly limits?: PdfExtractionLimits;
  /** Large documents have very many items. */
  readonly retainTextItems?: boolean;
}

export interface PdfExtractedPage {
  readonly pageNumber: number;
  /** One line for each of `lines` that can be read. */
  readonly text: string;
  /** Without those that are only white space. */
  readonly textItemCount: number;
  /**
   * Includes the line feeds between the lines of `text`.
   */
  readonly characterCount: number;
  readonly wordCount: number;
  readonly hasText: boolean;
  /** Empty unless they were asked for. */
  readonly textItems: readonly PdfTextItem[];
  readonly lines: readonly PdfTextLine[];
}

export interface PdfPageExtraction {
  readonly pageCount: number;
  readonly textBearingPageCount: number;
  readonly emptyPageCount: number;
  readonly totalTextItemCount: number;
  readonly characterCount: number;
  readonly wordCount: number;
  readonly pages: readonly PdfExtractedPage[];
  /** Text was left out whose font doesn't say which letters it shows. */
  readonly hasUnreadableText: boolean;
}

/** Reads the text that a document holds as text; what is only a picture of text stays unread. */
export async function extractPdfPagesFromBuffer(
  bytes: Uint8Array,
  options: PdfExtractionOptions = {},
): Promise<PdfPageExtraction> {
  const task = await openPdf(bytes);
  try {
    // Awaited inside the outer `try`, so that the task is destroyed even if the document can't be
    // opened.
    const document = await task.promise;
    try {
      const fonts = new PdfFonts();
      const extraction = await readPages(document, options, (item) => fonts.note(item));
      // Has to be taken after the first pass, as the fonts know nothing before their items were
      // noted.
      const { hasUnreadableText } = fonts;
      if (fonts.sayAllLetters) return { ...extraction, hasUnreadableText };
      // Only all of its text tells whether a font can be read.
      return { ...(await readPages(document, options, (item) => fonts.read(item))), hasUnreadableText };
    } finally {
      await document.cleanup();
    }
  } finally {
    await task.destroy();
  }
}

async function readPages(
  document: PDFDocumentProxy,
  { limits = {}, retainTextItems = false }: PdfExtractionOptions,
  readItem: ReadItem,
): Promise<Omit<PdfPageExtraction, "hasUnreadableText">> {
  const pageCount = document.numPages;
  // Checked before any page is read, so a document with too many pages costs no reading.
  assertWithinLimit("maxPages", pageCount, limits);
  const pages: PdfExtractedPage[] = [];
  // Belongs to one call, so a second pass counts from zero and doesn't add to the first. The
  // limits hold for each pass by itself.
  const totals = { totalTextItemCount: 0, characterCount: 0, wordCount: 0 };
  for (let pageNumber = 1; pageNumber <= pageCount; pageNumber += 1) {
    const { textItems, ...page } = await readPage(document, pageNumber, readItem);
    totals.totalTextItemCount += page.textItemCount;
    totals.characterCount += page.characterCount;
    totals.wordCount += page.wordCount;
    // Checked after each page, not at the end, so that reading stops at the first page that goes
    // beyond a limit. That page itself has been read in full.
    assertWithinLimit("maxTextItems", totals.totalTextItemCount, limits);
    assertWithinLimit("maxCharacters", totals.characterCount, limits);
    pages.push({ ...page, textItems: retainTextItems ? textItems : [] });
  }
  const textBearingPageCount = pages.filter(({ hasText }) => hasText).length;
  const emptyPageCount = pageCount - textBearingPageCount;
  return { pageCount, textBearingPageCount, emptyPageCount, ...totals, pages };
}

async function readPage(
  document: PDFDocumentProxy,
  pageNumber: number,
  readItem: ReadItem,
): Promise<PdfExtractedPage> {
  const page = await document.getPage(pageNumber);
  try {
    const { items } = await page.getTextContent();
    const textItems = items.map(normalizeTextItem).filter((item) => item !== undefined);
    const lines = buildLines(pageNumber, textItems, readItem);
    // An empty `readableText` has to win over `text`, which is why this is `??` and not `||`. The
    // filter below then drops the line, while `lines` still holds it.
    const texts = lines.map((line) => line.readableText ?? line.text);
    const text = texts.filter(Boolean).join("\n");
    return {
      pageNumber,
      text,
      textItemCount: textItems.filter(({ isWhitespace }) => !isWhitespace).length,
      characterCount: text.length,
      wordCount: countWords(text),
      hasText: text !== "",
      textItems,
      lines,
    };
  } finally {
    page.cleanup();
  }
}

function assertWithinLimit(
  limitName: keyof PdfExtractionLimits,
  count: number,
  { [limitName]: limit }: PdfExtractionLimits,
): void {
  // A count equal to its limit passes, and a limit that isn't given allows everything. A limit of
  // 0 still counts as one.
  if (limit !== undefined && count > limit) throw new PdfExtractionLimitError(limitName, count, limit);
}
