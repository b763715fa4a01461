import { type ImporterWarning, isAboutMemory } from "../../../../../shared/imports/evaluation-report.ts";
import type { StageWarning } from "../framework/pipeline-context.ts";
import type { EvaluationReportInput } from "./evaluation-report-input.ts";

const MOST_KINDS = 100;

/** What the importer has told of its source, equal warnings counted together. Whoever reads them knows the importer. */
export function collectImporterWarnings({
  pipelineContext,
}: Pick<EvaluationReportInput, "pipelineContext">): ImporterWarning[] {
  const told = pipelineContext.warnings.filter(
    (warning) => warning.stage === "transformation" && !isAboutMemory(warning),
  );
  const groups = Map.groupBy(told, ({ message }) => message.replace(/^\[[\w-]+\] /, ""));
  return [...groups].slice(0, MOST_KINDS).map(([message, warnings]) => {
    const cause = causeOf(warnings[0]!);
    return {
      code: warnings[0]!.code,
      message,
      count: warnings.length,
      ...(cause && !message.includes(cause) && { cause }),
    };
  });
}

function causeOf({ details }: StageWarning): string | undefined {
  const { error } = (details ?? {}) as { readonly error?: unknown };
  return typeof error === "string" ? error : undefined;
}
