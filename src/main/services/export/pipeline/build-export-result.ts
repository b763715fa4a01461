/*
 * Turns what the context holds at the end of an export into the result that the orchestrator
 * returns. A success gathers its statistics from the metadata that stages have left, while a
 * failure reports zeros and adds its cause as one more error. Both copy the errors and warnings,
 * because the context hands out its live lists.
 */
import type { ExportStatistics } from "../../../../../shared/exports/export-statistics.ts";
import type { ExportResult, StageTiming } from "./export-result.ts";
import type { ExportStageContext } from "./export-stage-context.ts";
import type { StageError } from "./stage-problems.ts";

export const NO_STATISTICS: ExportStatistics = {
  totalBlocks: 0,
  rootCount: 0,
  transformedBlocks: 0,
  resolvedReferences: 0,
  unresolvedReferences: 0,
  filesCreated: 0,
  missingDocuments: 0,
  missingFiles: 0,
  totalBytes: 0,
  averageLossiness: 0,
  qualityScore: 0,
};

/**
 * Used when a successful export has no finalization metadata. A failed one gets 0 from
 * `NO_STATISTICS` instead.
 */
const BEST_QUALITY_SCORE = 100;

export function buildSuccessfulResult(
  context: ExportStageContext,
  timing: readonly StageTiming[],
): ExportResult {
  return {
    success: true,
    exportId: context.exportId,
    outputPath: context.stages.packaging?.packageDir ?? context.outputDir,
    statistics: collectStatistics(context),
    timing,
    errors: [...context.errors],
    warnings: [...context.warnings],
  };
}

/** The cause comes after the errors that stages have left. */
export function buildFailedResult(
  context: ExportStageContext,
  timing: readonly StageTiming[],
  message: string,
): ExportResult {
  // A cancellation or an unmet dependency isn't recorded by any stage, so without this entry the
  // result could fail with an empty list of errors.
  const cause: StageError = {
    stage: "orchestrator",
    code: "PIPELINE_FAILED",
    message,
    recoverable: false,
    timestamp: Date.now(),
  };
  return {
    success: false,
    exportId: context.exportId,
    outputPath: context.outputDir,
    statistics: NO_STATISTICS,
    timing,
    errors: [...context.errors, cause],
    warnings: [...context.warnings],
  };
}

function collectStatistics({ stages }: ExportStageContext): ExportStatistics {
  const { sourceSelection, transformation, referenceResolution, rulesAnalysis, packaging } = stages;
  // A stage that failed or never ran leaves its key unset, and its counts then become 0.
  const { missingDocuments = 0, missingFiles = 0 } = stages.completeness ?? {};
  const { filesCreated = 0, totalBytes = 0 } = stages.formatRendering ?? {};
  // The package's numbers win over those of the rendering: with 10 files rendered and 12 in the
  // package, `filesCreated` is 12. An empty package still counts as 0, since `??` falls back only
  // where there is no value.
  return {
    totalBlocks: sourceSelection?.totalBlocks ?? 0,
    rootCount: sourceSelection?.rootCount ?? 0,
    transformedBlocks: transformation?.blocksTransformed ?? 0,
    resolvedReferences: referenceResolution?.resolved ?? 0,
    unresolvedReferences: referenceResolution?.unresolvable ?? 0,
    filesCreated: packaging?.files.length ?? filesCreated,
    missingDocuments,
    missingFiles,
    totalBytes: packaging?.totalSizeBytes ?? totalBytes,
    averageLossiness: rulesAnalysis?.averageLossiness ?? 0,
    qualityScore: stages.finalization?.qualityScore ?? BEST_QUALITY_SCORE,
  };
}
