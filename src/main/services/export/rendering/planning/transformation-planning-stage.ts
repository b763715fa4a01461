/*
 * Plans the transformations of all selected blocks and stores them together with their references.
 * The documents get their places first. Then each range of blocks is offered to planPlainTexts,
 * and those it declines are collected and handed to workInPieces. Results of both ways pass
 * through one function, which stores them, adds up the counts and reports progress. The totals
 * become the metadata of this stage.
 */
import { prepareForPieces, workInPieces } from "../../pieces/work-in-pieces.ts";
import type { ExportPipelineStage } from "../../pipeline/export-pipeline-stage.ts";
import type { ExportStageContext } from "../../pipeline/export-stage-context.ts";
import { resolveActiveProfiles } from "../../transform/transform-context-factory.ts";
import { planDocuments } from "../plan-documents.ts";
import { type BlocksPiece, type PlannedBlocks, planPlainTexts } from "./plan-transformations.ts";

/**
 * Handed to listBlockRanges as the size of a range, and so sets how much is planned between two
 * checks for cancellation.
 */
const BATCH_SIZE = 500;
const FIRST_PERCENT = 35;
const LAST_PERCENT = 60;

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
    const { totalBlocks } = context.require("sourceSelection");
    logger.info("Starting transformation planning", { totalBlocks, targetFormat });
    // A set, because the same rule turns up in many batches and the summary names it once.
    const rulesApplied = new Set<string>();
    let blocksTransformed = 0;
    let referencesDiscovered = 0;
    // Takes in one finished piece. The totals it adds to are shared by both loops below, so
    // progress goes on from the first to the second without starting over.
    const keep = async (planned: PlannedBlocks) => {
      // Checked before anything is stored, so a cancelled export takes in no further piece.
      cancellationToken.throwIfCancelled();
      const { blockCount, transformations, references } = planned;
      await tempDb.insertTransformationsBatch(transformations);
      if (references.length > 0) await tempDb.insertReferencesBatch(references);
      for (const { rule_id } of transformations) rulesApplied.add(rule_id);
      // Adds the blocks that the piece covers, not its entries: one entry can stand for a whole
      // range.
      blocksTransformed += blockCount;
      referencesDiscovered += references.length;
      context.emitProgress(
        toPercent(blocksTransformed / totalBlocks),
        `Transformed ${blocksTransformed}/${totalBlocks} blocks`,
      );
      const batch = { batchSize: blockCount, blocksTransformed, references: references.length };
      logger.debug("Processed batch", batch);
    };
    // Without blocks there is nothing to place or store, and the share in the progress would be a
    // division by zero.
    if (totalBlocks > 0) {
      prepareForPieces(context);
      // Must come before any link is looked up: PageLinks reads the places of the documents once
      // and keeps them.
      await planDocuments(context);
      const remaining: BlocksPiece[] = [];
      // The plain ranges are stored within one transaction, which spares a commit for each. The
      // others are only collected here, and their longer work starts after it has ended.
      await tempDb.inOneTransaction(async () => {
        for (const piece of listPieces(context)) {
          const planned = planPlainTexts(context, piece);
          if (planned) await keep(planned);
          else remaining.push(piece);
        }
      });
      // Stands between the two loops, once the transaction is over and before the remaining pieces
      // are handed out.
      tempDb.shareWithReaders();
      // The work is named by a string, and what comes back is stored here, one result after the
      // other.
      for await (const planned of workInPieces(context, "planTransformations", remaining))
        await keep(planned);
    }
    const summary = { blocksTransformed, rulesApplied: [...rulesApplied], referencesDiscovered };
    // Provided for an empty selection too, with zeros. Only the closing messages are left out
    // then.
    context.provide("transformation", summary);
    if (totalBlocks === 0) return;
    logger.info("Transformation planning complete", summary);
    context.emitProgress(LAST_PERCENT, "Transformation planning complete");
  }
}

/**
 * As a generator, it does nothing until the loop asks for the first piece. The log entry and the
 * profiles are then dealt with once, and all pieces share the same profiles.
 */
function* listPieces(context: ExportStageContext): Generator<BlocksPiece> {
  const { services, targetFormat, input, logger, tempDb } = context;
  const { transformRegistry: registry } = services;
  const { sourceFormat } = context.require("sourceSelection");
  if (registry) {
    logger.debug("Using ExportTransformerRegistry for transformations", {
      ruleCount: registry.getRuleCount(),
      formats: registry.getRegisteredFormats(),
      sourceFormat,
      isRoundTrip: sourceFormat === targetFormat,
    });
  }
  // Here, unknown ones are told of once.
  const profiles = registry ? resolveActiveProfiles(input.options.activeProfiles) : [];
  for (const blocks of tempDb.listBlockRanges(BATCH_SIZE)) yield { blocks, sourceFormat, profiles };
}

/**
 * Maps the share of finished blocks to this stage's part of the progress: half of them gives 35 +
 * round(12.5) = 48. A share above 1 stays at 60.
 */
function toPercent(share: number): number {
  return Math.min(FIRST_PERCENT + Math.round(share * (LAST_PERCENT - FIRST_PERCENT)), LAST_PERCENT);
}
