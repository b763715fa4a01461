import type { ExportPipelineStage } from "../pipeline/export-pipeline-stage.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { FootnoteDefinition } from "../pipeline/stage-metadata.ts";

interface FootnoteRow {
  readonly block_id: number;
  readonly root_id: number | null;
  readonly original_content: string;
  readonly transformed_content: string;
}

const SELECT_FOOTNOTES = `
  SELECT block_id, root_id, original_content, transformed_content
  FROM transformations JOIN source_blocks ON source_blocks._id = block_id
  WHERE rule_id GLOB 'footnote-to-*'
  ORDER BY block_id, transformations.id`;

/** What the rules for footnotes write of a label, in the order of preference. */
const MARKERS = [/\[\^([^\]]+)\]/, /href="#fn-([^"]+)"/, /<sup>\[([^\]]+)\]<\/sup>/];

/** Collects the footnotes of each document, which come at its end. */
export class ContentAssemblyStage implements ExportPipelineStage {
  readonly name = "content-assembly";
  readonly requiresTables = ["source_blocks", "transformations", "block_references"];
  readonly requiresMetadata = ["referenceResolution"] as const;
  readonly providesMetadata = "contentAssembly";
  readonly parallelizable = false;

  async execute(context: ExportStageContext): Promise<void> {
    const { tempDb, logger } = context;
    context.require("referenceResolution");
    logger.info("Starting content assembly");
    const count = "SELECT COUNT(DISTINCT block_id) AS assembledBlocks FROM transformations";
    const { assembledBlocks } = tempDb.execute<{ assembledBlocks: number }>(count)[0]!;
    const footnoteDefinitions = collectFootnotes(context);
    const footnoteCount = [...footnoteDefinitions.values()].flat().length;
    context.provide("contentAssembly", { assembledBlocks, footnoteDefinitions, footnoteCount });
    logger.info("Content assembly complete", { assembledBlocks, footnoteCount });
  }
}

function collectFootnotes({ tempDb, logger }: ExportStageContext): Map<number, FootnoteDefinition[]> {
  const byRoot = new Map<number, FootnoteDefinition[]>();
  const rows = tempDb.execute<FootnoteRow>(SELECT_FOOTNOTES);
  for (const { block_id: blockId, root_id, original_content: content, transformed_content: text } of rows) {
    const id = findFootnoteId(text);
    if (id === undefined) {
      logger.debug("Could not extract footnote ID from transformed content", { blockId, text });
      continue;
    }
    const definitions = byRoot.get(root_id ?? blockId) ?? [];
    definitions.push({ id, content, blockId });
    byRoot.set(root_id ?? blockId, definitions);
  }
  logger.debug("Collected footnote definitions", { rootCount: byRoot.size, totalFootnotes: rows.length });
  return byRoot;
}

function findFootnoteId(text: string): string | undefined {
  for (const marker of MARKERS) {
    const id = marker.exec(text)?.[1];
    if (id !== undefined) return id;
  }
  return undefined;
}
