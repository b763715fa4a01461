/*
 * Condenses the warnings of the transformation stage into a short list. They are grouped by code
 * and then by message, both in order of first appearance, and the limit applies to each code
 * separately.
 */
import { type ImporterWarning, isAboutMemory } from "../../../../../shared/imports/evaluation-report.ts";
import type { StageWarning } from "../framework/pipeline-context.ts";
import { ENTRY_FAILED } from "../shared/report-failed-entry.ts";
import type { EvaluationReportInput } from "./evaluation-report-input.ts";

/** Of each code, so that thousands of entries that fail hide no other trouble. */
const MOST_TOLD = 100;

/** What the importer has told of its source, equal warnings counted together. Whoever reads them knows the importer. */
export function collectImporterWarnings({
  pipelineContext,
}: Pick<EvaluationReportInput, "pipelineContext">): ImporterWarning[] {
  const told = pipelineContext.warnings.filter(
    (warning) => warning.stage === "transformation" && !isAboutMemory(warning),
  );
  return [...Map.groupBy(told, ({ code }) => code)].flatMap(([code, ofCode]) => {
    // Without the leading "[name] " equal messages fall together, and the reader is spared the
    // importer's name.
    const groups = [...Map.groupBy(ofCode, ({ message }) => message.replace(/^\[[\w-]+\] /, ""))];
    // Counts warnings, not distinct messages, so repeated ones weigh in fully.
    const others = groups.slice(MOST_TOLD).reduce((sum, [, warnings]) => sum + warnings.length, 0);
    return [
      ...groups.slice(0, MOST_TOLD).map(([message, warnings]) => describe(message, warnings)),
      ...(code === ENTRY_FAILED && others > 0 ? [describeOthers(others)] : []),
    ];
  });
}

/**
 * A group has at least one warning, and the first one speaks for all. Its cause is added only if
 * the message doesn't already contain it.
 */
function describe(message: string, warnings: readonly StageWarning[]): ImporterWarning {
  const { code, details } = warnings[0]!;
  const cause = causeOf(details);
  return { code, message, count: warnings.length, ...(cause && !message.includes(cause) && { cause }) };
}

/**
 * The number stands in the text, as in "1,100 more entries", while the count stays 1 for the one
 * summary line.
 */
function describeOthers(count: number): ImporterWarning {
  const entries = count === 1 ? "1 more entry" : `${count.toLocaleString("en")} more entries`;
  return { code: ENTRY_FAILED, message: `${entries} could not be imported.`, count: 1 };
}

function causeOf(details: StageWarning["details"]): string | undefined {
  const { error } = (details ?? {}) as { readonly error?: unknown };
  return typeof error === "string" ? error : undefined;
}
