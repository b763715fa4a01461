import type { ExportPipelineStage } from "../../pipeline/export-pipeline-stage.ts";
import type { ExportStageContext } from "../../pipeline/export-stage-context.ts";
import type { ExportTransformerRegistry } from "../../transform/export-transformer-registry.ts";
import { renderBlockAnnotations } from "../../transform/render-annotations.ts";
import { TransformContextFactory } from "../../transform/transform-context-factory.ts";
import type { SourceBlockRow, TransformationRow } from "../../working-database/rows.ts";
import { convertWithoutRules, type WrittenText } from "./convert-without-rules.ts";
import { discoverReferences } from "./discover-references.ts";

const BATCH_SIZE = 500;
const FIRST_PERCENT = 35;
const LAST_PERCENT = 60;
const REVERSIBLE_BELOW = 0.5;

interface Rules {
  readonly registry: ExportTransformerRegistry;
  readonly contextFactory: TransformContextFactory;
}

/** Writes the text of every block in the target format, and notes what it refers to. */
export class TransformationPlanningStage implements ExportPipelineStage {
  readonly name = "transformation-planning";
  readonly requiresTables = ["source_blocks"];
  readonly providesTable = "transformations";
  readonly requiresMetadata = ["sourceSelection"] as const;
  readonly providesMetadata = "transformation";
  readonly parallelizable = false;

  async execute(context: ExportStageContext): Promise<void> {
    const { tempDb, logger, targetFormat, cancellationToken } = context;
    const rules = initializeRegistry(context);
    const { totalBlocks } = context.require("sourceSelection");
    logger.info("Starting transformation planning", { totalBlocks, targetFormat });
    const rulesApplied = new Set<string>();
    let blocksTransformed = 0;
    let referencesDiscovered = 0;
    if (totalBlocks > 0) {
      for await (const rows of tempDb.iterateSourceBlocks(BATCH_SIZE)) {
        cancellationToken.throwIfCancelled();
        const transformations = rows.map((row) => transformBlock(row, targetFormat, rules));
        const references = rows.flatMap(discoverReferences);
        await tempDb.insertTransformationsOfPage(transformations);
        if (references.length > 0) await tempDb.insertReferencesBatch(references);
        for (const { rule_id } of transformations) rulesApplied.add(rule_id);
        blocksTransformed += rows.length;
        referencesDiscovered += references.length;
        context.emitProgress(
          toPercent(blocksTransformed / totalBlocks),
          `Transformed ${blocksTransformed}/${totalBlocks} blocks`,
        );
        const batch = { batchSize: rows.length, blocksTransformed, references: references.length };
        logger.debug("Processed batch", batch);
      }
    }
    const summary = { blocksTransformed, rulesApplied: [...rulesApplied], referencesDiscovered };
    context.provide("transformation", summary);
    if (totalBlocks === 0) return;
    logger.info("Transformation planning complete", summary);
    context.emitProgress(LAST_PERCENT, "Transformation planning complete");
  }
}

function initializeRegistry(context: ExportStageContext): Rules | undefined {
  const { services, targetFormat, input, logger } = context;
  const { transformRegistry: registry } = services;
  if (!registry) return undefined;
  const { sourceFormat } = context.require("sourceSelection");
  const { options, datastoreId } = input;
  logger.debug("Using ExportTransformerRegistry for transformations", {
    ruleCount: registry.getRuleCount(),
    formats: registry.getRegisteredFormats(),
    sourceFormat,
    isRoundTrip: sourceFormat === targetFormat,
  });
  const parts = { targetFormat, sourceFormat, options, config: {}, datastoreId };
  return { registry, contextFactory: new TransformContextFactory(parts) };
}

function toPercent(share: number): number {
  return Math.min(FIRST_PERCENT + Math.round(share * (LAST_PERCENT - FIRST_PERCENT)), LAST_PERCENT);
}

function transformBlock(
  row: SourceBlockRow,
  targetFormat: string,
  rules: Rules | undefined,
): TransformationRow {
  const createdAt = Date.now();
  const written = rules ? transformWithRegistry(row, rules) : convertWithoutRules(row, targetFormat);
  return {
    ...written,
    block_id: row._id,
    original_content: row.content,
    reversible: written.lossiness_score < REVERSIBLE_BELOW,
    created_at: createdAt,
  };
}

function transformWithRegistry(row: SourceBlockRow, { registry, contextFactory }: Rules): WrittenText {
  const { content, annotations_blocks, annotations_marks, annotations_text } = row;
  const context = contextFactory.createForBlock(row);
  const annotations = [annotations_blocks, annotations_marks] as const;
  const result = renderBlockAnnotations(content, ...annotations, registry, context, annotations_text);
  return {
    rule_id: result.ruleId,
    rule_type: "annotation",
    transformed_content: result.output,
    lossiness_level: result.lossinessLevel,
    lossiness_score: result.lossinessScore,
    reversibility_level: result.reversibility,
    recovery_hint: result.recoveryHint ?? null,
  };
}
