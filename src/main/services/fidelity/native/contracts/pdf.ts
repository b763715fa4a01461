import type { NativeCaveat } from "../../../../../../shared/fidelity/native-evaluation.ts";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { readNonNegativeInt } from "../source-counts.ts";
import { category, evaluatorOf } from "./category.ts";
import { countsOf, firstOf } from "./count-rules.ts";
import { takeAnyAnalysis } from "./find-source.ts";
import { warnOf } from "./warn-of.ts";

function warnOfSkippedFiles(analysis: PlainRecord): NativeCaveat[] {
  const count = countsOf(analysis);
  const skippedPdfCount = count("skippedPdfCount");
  const failedPdfCount = count("failedPdfCount");
  if (skippedPdfCount + failedPdfCount === 0) return [];
  return [
    {
      code: "PDF_SOURCE_FILES_SKIPPED",
      severity: "limits_trust",
      message:
        "Some selected PDFs were skipped or failed before normalization; current PDF trust is limited to successfully extracted text-layer files.",
      details: {
        selectedPdfCount: readNonNegativeInt(analysis, "selectedPdfCount"),
        skippedPdfCount,
        failedPdfCount,
      },
    },
  ];
}

function warnOfMissingText(analysis: PlainRecord): NativeCaveat[] {
  const count = countsOf(analysis);
  return warnOf("PDF_TEXT_MISSING", "Some pages have no text, or text in a font that can't be read.", {
    emptyPages: count("emptyPages"),
    partlyUnreadablePdfs: count("partlyUnreadableCount"),
  });
}

export const PDF_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("pdf"),
  displayName: "PDF",
  summary: "Compares the text of PDF files with that in the vault.",
  sourceInventoryUnavailableCode: "PDF_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The PDF evaluator needs source counts for documents, pages, text pages, and logical blocks.",
  findSource: takeAnyAnalysis,
  categories: [
    category("documents", "Documents", "files with text", firstOf("importedPdfCount"), "documents"),
    category("pages", "Pages", "pages", firstOf("totalPages"), "pages"),
    category(
      "textBearingPages",
      "Text Pages",
      "pages with text",
      firstOf("textBearingPages"),
      "textBearingPages",
    ),
    category(
      "logicalBlocks",
      "Logical Blocks",
      "paragraphs of the text layer",
      firstOf("logicalBlockCount"),
      "logicalBlocks",
    ),
  ],
  caveats: (analysis) => [...warnOfSkippedFiles(analysis), ...warnOfMissingText(analysis)],
});
