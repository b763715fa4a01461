import { createContext, use, useMemo } from "react";
import type { EvaluationReport } from "../../../../shared/imports/evaluation-report.ts";
import { SourceAnalysis } from "./source-analysis.ts";

interface Evaluation {
  readonly report: EvaluationReport;
  /** Of the source that the import filled. */
  readonly datastoreId: number;
}

export const EvaluationContext = createContext<Evaluation | null>(null);

/** The report on the import that is shown, and what its importer found in the source. */
export function useEvaluation(): Evaluation & { found: SourceAnalysis } {
  const evaluation = use(EvaluationContext);
  if (!evaluation) throw new Error("No import is evaluated");
  const { report } = evaluation;
  const found = useMemo(() => new SourceAnalysis(report), [report]);
  return { ...evaluation, found };
}
