/*
 * Declares how the rows, columns and hierarchy of a table are compared with the vault, and warns
 * of malformed rows. Through takeAnyAnalysis it also accepts counts nested below sourceAnalysis.
 * Rows and columns are required, while rows below others are optional, since a flat table has
 * none.
 */
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { sumCountsAt } from "../source-counts.ts";
import { category, evaluatorOf } from "./category.ts";
import { firstOf } from "./count-rules.ts";
import { takeAnyAnalysis } from "./find-source.ts";
import { warnOf } from "./warn-of.ts";

const MALFORMED_SIGNALS = [
  "dataQuality.inconsistentColumnCountRows",
  "dataQuality.missingSourceUidCount",
  "dataQuality.invalidMetadataJsonCount",
];

export const CSV_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("csv"),
  displayName: "CSV",
  summary: "Compares the rows of a table with those in the vault.",
  sourceInventoryUnavailableCode: "CSV_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The CSV evaluator needs source counts for rows, columns, and hierarchy.",
  findSource: takeAnyAnalysis,
  categories: [
    category("rows", "Rows", "data rows", firstOf("totalRows", "contentStructure.totalDataRows"), "rows"),
    category("columns", "Columns", "columns of the header", firstOf("export.columnCount"), "columns"),
    category(
      "hierarchy",
      "Hierarchy",
      "rows below others",
      firstOf("contentStructure.childRowCount"),
      "hierarchyEdges",
      "optional",
    ),
  ],
  // The three counts are added up, so this is a number of signals, not of rows: one row with a
  // wrong column count and no source id can count twice. Without any of the counts the sum is null
  // and becomes 0.
  caveats: (analysis) =>
    warnOf(
      "CSV_MALFORMED_SOURCE_ROWS",
      "The CSV source analysis found malformed or incomplete row metadata.",
      { malformedSignalCount: sumCountsAt(analysis, MALFORMED_SIGNALS) ?? 0 },
    ),
});
