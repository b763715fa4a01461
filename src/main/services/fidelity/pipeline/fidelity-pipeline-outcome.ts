/*
 * Pairs an analysis with the warnings that were gathered on the way.
 */
import type { FidelityAnalysisResult } from "../../../../../shared/fidelity/fidelity-analysis-result.ts";

export interface FidelityPipelineOutcome {
  readonly result: FidelityAnalysisResult;
  readonly warnings: readonly string[];
}
