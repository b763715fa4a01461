/*
 * Turns the results of earlier stages into a quality score, logs a summary and provides the score
 * with the time of completion. The validation result is required, while those of rendering and
 * selection may be absent and then count as 0 in the log.
 */
import type { ExportPipelineStage } from "../pipeline/export-pipeline-stage.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { logLossinessSummary } from "./log-lossiness-summary.ts";
import { computeQualityScore } from "./quality-score.ts";

/** Judges what was rendered, before it leaves. */
export class FinalizationStage implements ExportPipelineStage {
  readonly name = "finalization";
  readonly requiresTables = ["export_queue"];
  readonly requiresMetadata = ["validation"] as const;
  readonly providesMetadata = "finalization";
  readonly parallelizable = false;

  async execute(context: ExportStageContext): Promise<void> {
    const { exportId, logger, tempDb, stages } = context;
    // Goes into the log and nowhere else: a validation that has not passed doesn't stop the export
    // at this point.
    const { passed } = context.require("validation");
    logger.info("Starting finalization");
    const qualityScore = computeQualityScore(context);
    const losses = tempDb.countLosses();
    logLossinessSummary(context);
    const { filesCreated = 0, totalBytes = 0 } = stages.formatRendering ?? {};
    logger.info("Export complete", {
      exportId,
      filesCreated,
      totalBytes,
      blocksExported: stages.sourceSelection?.totalBlocks ?? 0,
      qualityScore,
      losses,
      warnings: context.warnings.length,
      passed,
    });
    context.provide("finalization", { exportId, completedAt: Date.now(), qualityScore });
    context.emitProgress(95, "Finalization complete");
  }
}
