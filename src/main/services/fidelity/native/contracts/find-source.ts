import type { PlainRecord } from "../../../../../../shared/values.ts";
import type { NativeSource } from "../native-evaluator-definition.ts";
import { asPlainRecord, readCountAt, readDottedPath, unwrapSourceAnalysis } from "../source-counts.ts";

/** Takes any analysis. What it doesn't count is shown as unknown. */
export const takeAnyAnalysis = (reported: PlainRecord): NativeSource => ({
  analysis: unwrapSourceAnalysis(reported),
  provenance: "plugin_source_analysis",
});

/** Takes an analysis that holds one of these counts or records. */
export const takeAnalysisWith =
  (counts: readonly string[], records: readonly string[] = []) =>
  (analysis: PlainRecord): NativeSource | null => {
    const isUsable =
      counts.some((path) => readCountAt(analysis, path) !== null) ||
      records.some((path) => asPlainRecord(readDottedPath(analysis, path)) !== null);
    return isUsable ? { analysis, provenance: "plugin_source_analysis" } : null;
  };
