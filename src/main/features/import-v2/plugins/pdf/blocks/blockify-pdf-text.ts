import { countWords } from "../../../../../libs/count-words.ts";
import type { PdfExtractedPage, PdfPageExtraction } from "../../../shared/pdf/extract-pdf-pages.ts";
import type { PdfTextLine } from "../../../shared/pdf/pdf-text-line.ts";
import {
  classifyLine,
  type PdfLineClassification,
  type PdfLogicalKind,
  referenceHeightOf,
} from "./classify-pdf-line.ts";
import { normalizeIdentityText } from "./normalize-identity-text.ts";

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
  /** How many earlier blocks say the same: a footer stands on each page. */
  readonly occurrenceIndex: number;
  readonly sourcePages: readonly number[];
}

type UnnumberedBlock = Omit<PdfLogicalBlock, "sequence" | "occurrenceIndex" | "sourcePages">;

const PAGE_NUMBER =
  /^(?:page\s*)?[-–—]?\s*(?!(?:19|20)\d\d$)\d{1,4}\s*[-–—]?(?:\s*(?:of|\/)\s*\d{1,4})?$|^[ivxl]{1,7}$/i;
const MOST_TYPICAL_GAP = 80;
const PARAGRAPH_GAPS = 1.6;
const PARAGRAPH_HEIGHTS = 1.3;

/** Puts the lines of a document together to what they were before it was laid out. */
export function blockifyPdfText({ pages }: Pick<PdfPageExtraction, "pages">): PdfLogicalBlock[] {
  const lines = dropPageNumberArtifacts(pages.flatMap(linesOf));
  const typicalGap = computeTypicalLineGap(lines);
  const referenceHeight = referenceHeightOf(lines);
  const blocks: UnnumberedBlock[] = [];
  let paragraph: PdfTextLine[] = [];
  const endParagraph = () => {
    if (paragraph.length > 0) blocks.push(buildBlock("paragraph", paragraph));
    paragraph = [];
  };
  for (const line of lines) {
    const classified = classifyLine(line, referenceHeight);
    if (classified.kind !== "paragraph") {
      endParagraph();
      blocks.push(buildBlock(classified.kind, [line], classified));
      continue;
    }
    const previous = paragraph.at(-1);
    if (previous && shouldStartNewParagraph(previous, line, typicalGap)) endParagraph();
    paragraph.push(line);
  }
  endParagraph();
  return assignSequenceAndOccurrences(blocks);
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
  return pieces.filter(Boolean).map((piece) => ({
    ...{ pageNumber, text: piece, textItemCount },
    ...{ characterCount: piece.length, wordCount: countWords(piece) },
  }));
}

function dropPageNumberArtifacts(lines: readonly PdfTextLine[]): PdfTextLine[] {
  return [...Map.groupBy(lines, ({ pageNumber }) => pageNumber).values()].flatMap((page) =>
    page.filter(({ text }, index) => {
      const isAtEdge = index === 0 || index === page.length - 1;
      return page.length < 2 || !isAtEdge || !PAGE_NUMBER.test(text.trim());
    }),
  );
}

/** That of lines within a paragraph, which are most. */
function computeTypicalLineGap(lines: readonly PdfTextLine[]): number | undefined {
  const gaps = lines.flatMap((line, index) => {
    const previous = lines[index - 1];
    const gap = previous?.pageNumber === line.pageNumber ? gapBetween(previous, line) : undefined;
    return gap !== undefined && gap > 0 && gap < MOST_TYPICAL_GAP ? gap : [];
  });
  return Float64Array.from(gaps).sort()[Math.floor((gaps.length - 1) * 0.25)];
}

function gapBetween({ y: one }: PdfTextLine, { y: other }: PdfTextLine): number | undefined {
  return one === undefined || other === undefined ? undefined : Math.abs(one - other);
}

function shouldStartNewParagraph(
  previous: PdfTextLine,
  line: PdfTextLine,
  typicalGap: number | undefined,
): boolean {
  if (previous.pageNumber !== line.pageNumber) {
    return /[.!?:;)]$/.test(previous.text.trim()) && /^[A-Z\d]/.test(line.text.trim());
  }
  const gap = gapBetween(previous, line);
  if (gap === undefined || typicalGap === undefined) return false;
  const height = Math.max(previous.maxHeight ?? 0, line.maxHeight ?? 0);
  return gap > PARAGRAPH_GAPS * typicalGap && (height === 0 || gap > PARAGRAPH_HEIGHTS * height);
}

function buildBlock(
  kind: PdfLogicalKind,
  lines: readonly PdfTextLine[],
  { content: ownContent, headingLevel, listType, listMarker }: Partial<PdfLineClassification> = {},
): UnnumberedBlock {
  const joined = () =>
    lines
      .map(({ text }) => text)
      .join(" ")
      .replace(/\s+/g, " ")
      .trim();
  const content = ownContent ?? joined();
  const pages = lines.map(({ pageNumber }) => pageNumber);
  return {
    ...{ kind, content },
    // They come in the order of the pages.
    ...{ sourcePageStart: pages[0]!, sourcePageEnd: pages.at(-1)! },
    sourceTextItemCount: lines.reduce((sum, { textItemCount }) => sum + textItemCount, 0),
    ...{ lineCount: lines.length, wordCount: countWords(content), characterCount: content.length },
    ...(headingLevel !== undefined && { headingLevel }),
    ...(listType && { listType, listLevel: 0 }),
    ...(listMarker !== undefined && { listMarker }),
    lines,
  };
}

function assignSequenceAndOccurrences(blocks: readonly UnnumberedBlock[]): PdfLogicalBlock[] {
  const counts = new Map<string, number>();
  return blocks.map((block, sequence) => {
    const key = `${block.kind}:${normalizeIdentityText(block.content)}`;
    const occurrenceIndex = counts.get(key) ?? 0;
    counts.set(key, occurrenceIndex + 1);
    const sourcePages = [...new Set(block.lines.map(({ pageNumber }) => pageNumber))];
    return { ...block, sequence, occurrenceIndex, sourcePages };
  });
}
