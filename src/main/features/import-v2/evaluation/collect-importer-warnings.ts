import type { ImporterWarning } from "../../../../../shared/imports/evaluation-report.ts";
import type { EvaluationReportInput } from "./evaluation-report-input.ts";

const MOST_KINDS = 100;

/** What the importer has told of its source, equal warnings counted together. Whoever reads them knows the importer. */
export function collectImporterWarnings({ pipelineContext }: EvaluationReportInput): ImporterWarning[] {
  const told = pipelineContext.warnings.filter(({ stage }) => stage === "transformation");
  const groups = Map.groupBy(told, ({ message }) => message.replace(/^\[[\w-]+\] /, ""));
  return [...groups]
    .slice(0, MOST_KINDS)
    .map(([message, warnings]) => ({ code: warnings[0]!.code, message, count: warnings.length }));
}
