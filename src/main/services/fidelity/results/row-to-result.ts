/*
 * Turns a row of import_quality back into an analysis result. The stored text goes first, as it
 * can hold more than the columns do. The columns serve where that text is missing or has no known
 * form, and also where an envelope holds a damaged result.
 */
import { z } from "zod";
import { FidelityCategorySummarySchema } from "../../../../../shared/fidelity/category-summary.ts";
import { DimensionMapSchema } from "../../../../../shared/fidelity/dimension-result.ts";
import type { FidelityAnalysisResult } from "../../../../../shared/fidelity/fidelity-analysis-result.ts";
import { parseRawComparisonData } from "./native-import-quality-envelope.ts";

export interface ImportQualityRow {
  readonly correlation_id: string;
  readonly datastore_guid: string;
  readonly event_sequence: number | null;
  readonly datasource_name: string;
  readonly analysis_type: string;
  readonly overall_grade: string | null;
  readonly dimensional_scores: string | null;
  readonly category_labels: string | null;
  readonly raw_comparison_data: string | null;
  readonly analyzed_at: string;
}

export function rowToResult(row: ImportQualityRow): FidelityAnalysisResult {
  // A function, so that the columns are parsed only when needed: damaged ones do no harm to a row
  // whose text can be read.
  const readFromColumns = () => rowToLegacyResult(row);
  return (
    (row.raw_comparison_data && parseRawComparisonData(row.raw_comparison_data, readFromColumns)) ||
    readFromColumns()
  );
}

/** What the columns alone tell. Fails on damaged ones. */
export function rowToLegacyResult(row: ImportQualityRow): FidelityAnalysisResult {
  const { dimensional_scores: dimensions, category_labels: categories } = row;
  // The fields set to null outright aren't read from a column, and the time of storing takes the
  // place of the time of the analysis.
  return {
    analysisType: row.analysis_type,
    generatedAt: row.analyzed_at,
    pluginId: row.datasource_name,
    importId: row.correlation_id,
    datastoreGuid: row.datastore_guid,
    dimensions: dimensions ? DimensionMapSchema.parse(JSON.parse(dimensions)) : null,
    aggregate: null,
    overallGrade: row.overall_grade,
    categoryResults: categories ? z.array(FidelityCategorySummarySchema).parse(JSON.parse(categories)) : null,
    fileResults: null,
    fallbackStats: null,
  };
}
