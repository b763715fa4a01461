/*
 * Turns the planned documents of an export into files in renderDir, as one step of a pipeline
 * whose stages share a context. The count of roots comes from the metadata that sourceSelection
 * provided, the ids of the roots from the working database. One of three renderers then does all
 * the writing, chosen by the target format and by whether the text can stay as it was. Its counts
 * go back into the context as formatRendering, unless no file came out, which ends the stage with
 * an error.
 */
import { SINGLE_FILE_FORMATS } from "../../../../../shared/exports/export-format.ts";
import { ExportError, nothingToExport } from "../pipeline/export-error.ts";
import type { ExportPipelineStage } from "../pipeline/export-pipeline-stage.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { FormatRenderingResult } from "../pipeline/stage-metadata.ts";
import { getEffectiveSourceFormat, isWrittenAsItWas, planDocuments } from "./plan-documents.ts";
import { renderMarkdownProjection } from "./render-markdown-projection.ts";
import { renderPerTree } from "./render-per-tree.ts";
import { renderSingleFileCsv } from "./render-single-file-csv.ts";

const MARKDOWN = "markdown";
const LAST_PERCENT = 90;

/** Writes the files of an export into its own folder. */
export class FormatRenderingStage implements ExportPipelineStage {
  readonly name = "format-rendering";
  readonly requiresTables = ["source_blocks", "transformations"];
  readonly providesTable = "export_queue";
  readonly requiresMetadata = ["sourceSelection", "referenceResolution", "contentAssembly"] as const;
  readonly providesMetadata = "formatRendering";
  readonly parallelizable = false;

  async execute(context: ExportStageContext): Promise<void> {
    const { fsApi, logger, renderDir, targetFormat, tempDb } = context;
    const { rootCount } = context.require("sourceSelection");
    logger.info("Starting format rendering", { rootCount, targetFormat, renderDir });
    // Comes before mkdir and planDocuments, so an empty selection leaves neither a folder nor a
    // plan behind.
    if (rootCount === 0) throw nothingToExport();
    await fsApi.mkdir(renderDir);
    await planDocuments(context);
    const rootIds = await tempDb.getRootBlockIds();
    // Each document has its row in the queue, and a transaction for each would take longer than writing it.
    const result = await tempDb.inOneTransaction(() => render(context, rootIds));
    const { filesCreated, totalBytes, treesProcessed } = result;
    // Checked once the transaction has ended and before provide, so formatRendering is there only
    // for an export with at least one file.
    if (filesCreated === 0) throw nothingRendered(context);
    logger.info("Format rendering complete", { filesCreated, totalBytes, treesProcessed });
    context.provide("formatRendering", result);
    context.emitProgress(LAST_PERCENT, "Format rendering complete");
  }
}

/**
 * The set of single-file formats is asked first and wins over everything below. Markdown goes
 * through the projection only if it has to be converted. Markdown that is written as it was takes
 * the same way as the remaining formats, one tree at a time.
 */
function render(context: ExportStageContext, rootIds: readonly number[]): Promise<FormatRenderingResult> {
  const { targetFormat } = context;
  if (SINGLE_FILE_FORMATS.has(targetFormat)) return renderSingleFileCsv(context, rootIds);
  return targetFormat === MARKDOWN && !isWrittenAsItWas(context)
    ? renderMarkdownProjection(context, rootIds, getEffectiveSourceFormat(context))
    : renderPerTree(context, rootIds);
}

/**
 * Only builds the error; the caller throws it. The numbers are those of the selection, not of the
 * result: 12 blocks in 3 roots read "12 selected block(s) across 3 root tree(s)".
 */
function nothingRendered(context: ExportStageContext): ExportError {
  const { rootCount, totalBlocks } = context.require("sourceSelection");
  const message =
    `Format rendering produced no files for ${totalBlocks} selected block(s) ` +
    `across ${rootCount} root tree(s) as ${context.targetFormat}. ` +
    "Review format-rendering warnings for the root render failure details.";
  return new ExportError(message, "FORMAT_RENDERING_FAILED", { fatal: true });
}
