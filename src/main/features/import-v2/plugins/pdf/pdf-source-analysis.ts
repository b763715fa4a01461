import type { PdfPageExtraction } from "../../shared/pdf/extract-pdf-pages.ts";
import type { PdfLogicalBlock } from "./blocks/blockify-pdf-text.ts";

export type PdfSkipReason = "missing_text_layer" | "size_limit_exceeded" | "parse_error" | "read_error";

interface SkippedFile {
  readonly fileName: string;
  readonly reason: PdfSkipReason;
  readonly message: string;
}

interface ImportedPdf {
  readonly extraction: PdfPageExtraction;
  readonly logicalBlocks: readonly PdfLogicalBlock[];
  readonly stagedSizeBytes: number;
}

export type PdfSourceAnalysisAccumulator = ReturnType<typeof createPdfSourceAnalysisAccumulator>;

export type PdfSourceAnalysis = ReturnType<typeof finalizePdfSourceAnalysis>;

const SKIPPED_FILE_SAMPLE_LIMIT = 20;

/** What documents hold, in numbers: what was imported is later compared with it. */
export function createPdfSourceAnalysisAccumulator(selectedPdfCount: number, totalBytesSelected: number) {
  return {
    selectedPdfCount,
    importedPdfCount: 0,
    skippedPdfCount: 0,
    failedPdfCount: 0,
    totalBytesSelected,
    totalBytesImported: 0,
    totalPages: 0,
    textBearingPages: 0,
    emptyPages: 0,
    /** In which a font doesn't say which letters it shows. */
    partlyUnreadableCount: 0,
    wordCount: 0,
    characterCount: 0,
    logicalBlockCount: 0,
    paragraphCount: 0,
    headingCount: 0,
    listItemCount: 0,
    maxBlockTextLength: 0,
    blockTextLengthTotal: 0,
    blockTextLengthCount: 0,
    skipReasonCounts: {} as Partial<Record<PdfSkipReason, number>>,
    skippedFileSamples: [] as SkippedFile[],
  };
}

export function recordPdfSuccess(
  analysis: PdfSourceAnalysisAccumulator,
  { extraction, logicalBlocks, stagedSizeBytes }: ImportedPdf,
): void {
  analysis.importedPdfCount += 1;
  analysis.totalBytesImported += stagedSizeBytes;
  analysis.totalPages += extraction.pageCount;
  analysis.textBearingPages += extraction.textBearingPageCount;
  analysis.emptyPages += extraction.emptyPageCount;
  analysis.partlyUnreadableCount += Number(extraction.hasUnreadableText);
  analysis.wordCount += extraction.wordCount;
  analysis.characterCount += extraction.characterCount;
  for (const { kind, content } of logicalBlocks) {
    analysis.logicalBlockCount += 1;
    analysis.maxBlockTextLength = Math.max(analysis.maxBlockTextLength, content.length);
    analysis.blockTextLengthTotal += content.length;
    analysis.blockTextLengthCount += 1;
    if (kind === "heading") analysis.headingCount += 1;
    else if (kind === "list_item") analysis.listItemCount += 1;
    else analysis.paragraphCount += 1;
  }
}

export function recordPdfSkip(
  analysis: PdfSourceAnalysisAccumulator,
  { failed, ...file }: SkippedFile & { readonly failed: boolean },
): void {
  if (failed) analysis.failedPdfCount += 1;
  else analysis.skippedPdfCount += 1;
  analysis.skipReasonCounts[file.reason] = (analysis.skipReasonCounts[file.reason] ?? 0) + 1;
  if (analysis.skippedFileSamples.length < SKIPPED_FILE_SAMPLE_LIMIT) analysis.skippedFileSamples.push(file);
}

export function finalizePdfSourceAnalysis({
  blockTextLengthTotal,
  blockTextLengthCount,
  skipReasonCounts,
  skippedFileSamples,
  ...counts
}: PdfSourceAnalysisAccumulator) {
  return {
    version: 1,
    ...counts,
    meanBlockTextLength: blockTextLengthCount === 0 ? 0 : blockTextLengthTotal / blockTextLengthCount,
    skipReasonCounts: { ...skipReasonCounts },
    skippedFileSamples: [...skippedFileSamples],
  };
}
