/*
 * Compares what was declared with what arrived, using the staged blocks, the warnings and the
 * metadata that earlier stages left. A stage that left no metadata counts as 0, except that the
 * annotation total then falls back to the number of blocks.
 */
import type { Fidelity } from "../../../../../shared/imports/evaluation-report.ts";
import type { ParsingMetadata } from "../parsing/parsing-statistics.ts";
import type { DuplicateResolutionMetadata } from "../pipeline/duplicate-resolution-stage.ts";
import type { TransformationMetadata } from "../pipeline/transformation-stage.ts";
import type { EvaluationReportInput } from "./evaluation-report-input.ts";
import { roundTo } from "./round-to.ts";

/** Tells how complete an import is. */
export function collectFidelity({ tempDb, pipelineContext }: EvaluationReportInput): Fidelity {
  // The inner COALESCE makes a null content count as empty, the outer one gives 0 for a table
  // without rows.
  const { blocks, emptyBlocks } = tempDb.get<{ blocks: number; emptyBlocks: number }>(
    `SELECT COUNT(*) AS blocks, COALESCE(SUM(COALESCE(content, '') = ''), 0) AS emptyBlocks FROM new_state`,
  )!;
  const { warnings, errors } = pipelineContext;
  const declared =
    pipelineContext.getStageMetadata<TransformationMetadata>("transformation")?.resources?.count ?? 0;
  // An importer may use the word for anything.
  const lost = warnings.filter(
    ({ stage, message }) => stage !== "transformation" && /resource/i.test(message),
  ).length;
  const duplicates = pipelineContext.getStageMetadata<DuplicateResolutionMetadata>("duplicateResolution");
  const parsing = pipelineContext.getStageMetadata<ParsingMetadata>("parsing");
  // An import without blocks has the rate 1, which also avoids dividing by zero. Each matching
  // warning counts as one lost resource, and since there may be more warnings than resources, the
  // difference stops at 0.
  return {
    nonEmptyBlockRate: blocks === 0 ? 1 : roundTo((blocks - emptyBlocks) / blocks, 3),
    emptyBlocks,
    resourceResolution: { declared, resolved: Math.max(0, declared - lost) },
    warningCount: warnings.length,
    errorCount: errors.length,
    duplicateResolution: {
      found: duplicates?.duplicatesFound ?? 0,
      resolved: duplicates?.duplicatesResolved ?? 0,
    },
    annotationCoverage: { annotated: parsing?.annotatedCount ?? 0, total: parsing?.totalProcessed ?? blocks },
  };
}
