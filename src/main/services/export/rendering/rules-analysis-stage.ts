import type { ExportPipelineStage } from "../pipeline/export-pipeline-stage.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { RulesAnalysisMetadata } from "../pipeline/stage-metadata.ts";
import { IS_CHANGED } from "../working-database/schema.ts";

// What stayed as it was has lost nothing.
const SUM_UP = `
  SELECT TOTAL(lossiness_score) AS totalLossiness,
    TOTAL(lossiness_score) / MAX(1, (SELECT COUNT(*) FROM transformations)) AS averageLossiness,
    COUNT(*) FILTER (WHERE reversible = 0) AS irreversibleCount
  FROM transformations INDEXED BY idx_transformations_changed WHERE ${IS_CHANGED}`;

/** Sums up how much the target format can't show. */
export class RulesAnalysisStage implements ExportPipelineStage {
  readonly name = "rules-analysis";
  readonly requiresTables = ["transformations"];
  readonly requiresMetadata = ["transformation"] as const;
  readonly providesMetadata = "rulesAnalysis";
  readonly parallelizable = false;

  async execute(context: ExportStageContext): Promise<void> {
    const [analysis] = context.tempDb.execute<RulesAnalysisMetadata>(SUM_UP);
    const { averageLossiness, irreversibleCount } = analysis!;
    context.logger.info("Rules analysis complete", { averageLossiness, irreversibleCount });
    context.provide("rulesAnalysis", analysis!);
  }
}
