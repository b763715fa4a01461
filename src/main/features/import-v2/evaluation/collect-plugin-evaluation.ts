import type { EvaluationReport } from "../../../../../shared/imports/evaluation-report.ts";
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import type { TransformationMetadata } from "../pipeline/transformation-stage.ts";
import type { EvaluationReportInput } from "./evaluation-report-input.ts";

/** What the importer itself counted in the source, against which the vault's blocks can be measured. */
export function collectPluginEvaluation({
  pipelineContext,
  datasourceName,
}: EvaluationReportInput): EvaluationReport["pluginEvaluation"] {
  const transformation = pipelineContext.getStageMetadata<TransformationMetadata>("transformation");
  const { sourceAnalysis, sourceSchema } = transformation?.pluginMetadata ?? {};
  const evaluation = {
    ...(isRecord(sourceAnalysis) && withoutItemLists(sourceAnalysis)),
    ...(isRecord(sourceSchema) && { sourceSchema }),
  };
  if (!isRecord(sourceAnalysis) && !isRecord(sourceSchema)) return null;
  return { [datasourceName]: evaluation };
}

/** "perMessageTextLengths" and the like may hold millions of numbers. What is kept of them stands beside them. */
function withoutItemLists(analysis: PlainRecord): PlainRecord {
  const kept = Object.entries(analysis).filter(
    ([name, value]) => !(Array.isArray(value) && /^per[A-Z]/.test(name)),
  );
  return Object.fromEntries(
    kept.map(([name, value]) => [name, isRecord(value) ? withoutItemLists(value) : value]),
  );
}
