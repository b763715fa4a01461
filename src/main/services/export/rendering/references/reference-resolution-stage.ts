import type { ExportPipelineStage } from "../../pipeline/export-pipeline-stage.ts";
import type { ExportStageContext } from "../../pipeline/export-stage-context.ts";
import type { ReferenceStats } from "../../working-database/rows.ts";
import { findLinkedPages } from "./find-linked-pages.ts";
import { replaceInText } from "./replace-in-text.ts";
import { rewriteInternalUris } from "./rewrite-internal-uris.ts";

const RECORD_LOSSES = `
  INSERT INTO losses (
    loss_id, block_id, reference_id, loss_type, loss_category, loss_description, is_recoverable, recovery_method,
    created_at
  )
  SELECT 'loss-ref-' || reference_id, source_block_id, reference_id, 'relationship', 'unresolved_reference',
    'Reference to ''' || COALESCE(target_block_uid, '') || ''' (' || reference_type || ') could not be resolved', 1,
    'Re-import target content or update reference syntax', ?
  FROM block_references WHERE status = 'UNRESOLVABLE'`;

const APPLY_STRATEGY = `
  UPDATE block_references
  SET transformed_content = CASE ?
    WHEN 'strip' THEN ''
    WHEN 'placeholder' THEN '[Missing: ' || reference_type || ']'
    WHEN 'comment' THEN '<!-- UNRESOLVED: ' || reference_content || ' -->'
    ELSE reference_content
  END
  WHERE status = 'UNRESOLVABLE'`;

/** Finds out which references lead somewhere within the export, and decides what stands in place of the others. */
export class ReferenceResolutionStage implements ExportPipelineStage {
  readonly name = "reference-resolution";
  readonly requiresTables = ["source_blocks", "block_references"];
  readonly requiresMetadata = ["transformation"] as const;
  readonly providesMetadata = "referenceResolution";
  readonly parallelizable = false;

  async execute(context: ExportStageContext): Promise<void> {
    const { tempDb, logger, input } = context;
    const { referencesDiscovered: total } = context.require("transformation");
    const { referenceStrategy: strategy = "preserve", maxUnresolvedPercent = 100 } = input.options;
    logger.info("Starting reference resolution", { totalReferences: total, strategy });
    if (total === 0) {
      context.provide("referenceResolution", { resolved: 0, unresolvable: 0, deferred: 0 });
      context.emitProgress(75, "No references to resolve");
      return;
    }
    const resolvedCount = (await tempDb.resolveReferencesIntraExport()) + findLinkedPages(tempDb);
    context.emitProgress(70, `Resolved ${resolvedCount} references`);
    await giveUpPending(context);
    rewriteInternalUris(tempDb);
    tempDb.execute(APPLY_STRATEGY, [strategy]);
    if (strategy !== "preserve") replaceInText(tempDb, context.targetFormat);
    const stats = await tempDb.getReferenceStats();
    warnOfMany(context, stats, total, maxUnresolvedPercent);
    logger.info("Reference resolution complete", { ...stats });
    const { resolved, unresolvable, deferred } = stats;
    context.provide("referenceResolution", { resolved, unresolvable, deferred });
    context.emitProgress(75, "Reference resolution complete");
  }
}

async function giveUpPending({ tempDb, logger }: ExportStageContext): Promise<void> {
  const { resolved, pending } = await tempDb.getReferenceStats();
  logger.info("Intra-export resolution complete", { resolved, pending });
  if (pending === 0) return;
  logger.info(`Marked ${await tempDb.markUnresolvableReferences()} references as unresolvable`);
  tempDb.execute(RECORD_LOSSES, [Date.now()]);
}

function warnOfMany(
  context: ExportStageContext,
  { unresolvable }: ReferenceStats,
  total: number,
  threshold: number,
): void {
  const percent = (unresolvable / total) * 100;
  if (percent <= threshold) return;
  context.pushWarning({
    stage: "reference-resolution",
    code: "HIGH_UNRESOLVED_REFERENCES",
    message: `${percent.toFixed(1)}% of references unresolved (threshold: ${threshold}%)`,
    details: { unresolved: unresolvable, total, percent },
  });
}
