import type { EvaluationReport } from "../../../../../shared/imports/evaluation-report.ts";
import { isRecord } from "../../../libs/parse-record.ts";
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
    ...(isRecord(sourceAnalysis) && sourceAnalysis),
    ...(isRecord(sourceSchema) && { sourceSchema }),
  };
  if (!isRecord(sourceAnalysis) && !isRecord(sourceSchema)) return null;
  return { [datasourceName]: evaluation };
}
