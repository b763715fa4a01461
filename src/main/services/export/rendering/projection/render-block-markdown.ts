import type { AnnotationRenderResult } from "../../transform/annotation-render-result.ts";
import { createDefaultTransformerRegistry } from "../../transform/create-default-transformer-registry.ts";
import { renderAnnotatedText } from "../../transform/render-annotations.ts";
import { createTransformContextFactory } from "../../transform/transform-context-factory.ts";
import type { ExportTempDatabase } from "../../working-database/export-temp-database.ts";

const MARKDOWN = "markdown";

export type BlockRenderer = (id: number) => AnnotationRenderResult;

/** Writes the texts of blocks as Markdown, and tells what gets lost. */
export function createBlockRenderer(
  tempDb: ExportTempDatabase,
  sourceFormat: string,
  datastoreGuid: string,
): BlockRenderer {
  const registry = createDefaultTransformerRegistry([MARKDOWN]);
  const parts = { targetFormat: MARKDOWN, sourceFormat, options: {}, config: {}, datastoreId: datastoreGuid };
  const contextFactory = createTransformContextFactory(parts);
  return function renderBlockMarkdown(id) {
    const row = tempDb.getSourceBlock(id)!;
    return renderAnnotatedText({
      content: row.content,
      annotationsText: row.annotations_text,
      annotationsBlocks: row.annotations_blocks,
      annotationsMarks: row.annotations_marks,
      registry,
      context: contextFactory.createForBlock(row),
    });
  };
}
