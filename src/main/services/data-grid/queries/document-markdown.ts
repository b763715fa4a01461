/*
 * Writes the blocks of a document as Markdown, piece by piece. The format of the datasource
 * decides the way: Markdown is passed through with its stored files linked, while other formats
 * are transformed from their annotations block by block. Both ways take the batches as one flat
 * sequence and read it only as the result is consumed, so the source of the blocks has to stay
 * usable until then.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { linkStoredFiles } from "../../export/rendering/formats/link-stored-files.ts";
import { keepTablesWhole } from "../../export/rendering/keep-tables-whole.ts";
import { renderBlockToMarkdown } from "../../export/rendering/planning/render-blocks-to-markdown.ts";
import { toSourceFormat } from "../../export/selection/to-source-format.ts";
import { createDefaultTransformerRegistry } from "../../export/transform/create-default-transformer-registry.ts";
import { isSameFormat } from "../../export/transform/format-aliases.ts";
import { renderBlockAnnotations } from "../../export/transform/render-annotations.ts";
import { writeMarkdownPassthrough } from "../../export/transform/serialize-markdown-passthrough.ts";
import { createTransformContextFactory } from "../../export/transform/transform-context-factory.ts";
import type { DocumentBlock } from "./document-export.ts";

/**
 * Leads from a datastore to its datasource, whose name and metadata together tell the source
 * format.
 */
const DATASOURCE = `
  SELECT datasource.name, datasource.metadata
  FROM datastore JOIN datasource ON datasource._id = datastore.datasource
  WHERE datastore._id = ?`;
const MARKDOWN = "markdown";

/** The blocks of a document as an export would write them. */
export function renderMarkdown(
  db: QueryConnection,
  blocks: Iterable<readonly DocumentBlock[]>,
  datastoreId: number,
): Iterable<string> {
  const datasource = db.get<{ name: string | null; metadata: string | null }>(DATASOURCE, datastoreId);
  // Without a datasource both values are null, and the format is still settled by the same
  // function.
  const sourceFormat = toSourceFormat(datasource ?? { name: null, metadata: null });
  const rows = eachOf(blocks);
  // Compares by format rather than by text, so that other names for Markdown take this way too.
  return isSameFormat(sourceFormat, MARKDOWN)
    ? writeMarkdownPassthrough(withStoredFiles(rows))
    : renderOutline(rows, sourceFormat, String(datastoreId));
}

function* withStoredFiles(blocks: Iterable<DocumentBlock>): Iterable<DocumentBlock> {
  // Yields a copy with new content, and leaves the given block as it was.
  for (const block of blocks) yield { ...block, content: linkStoredFiles(block.content, block.metadata) };
}

function* eachOf(blocks: Iterable<readonly DocumentBlock[]>): Iterable<DocumentBlock> {
  for (const some of blocks) yield* some;
}

/**
 * Blocks must come in document order, each container before what lies in it, because depth alone
 * tells here whether a block is inside a quote.
 */
function* renderOutline(
  blocks: Iterable<DocumentBlock>,
  sourceFormat: string,
  datastoreId: string,
): Iterable<string> {
  const registry = createDefaultTransformerRegistry([MARKDOWN]);
  const contextFactory = createTransformContextFactory({
    ...{ targetFormat: MARKDOWN, sourceFormat, options: {}, config: {}, datastoreId },
  });
  // Stands before each block but the first, so the text doesn't end with an additional line break.
  let separator = "";
  // Infinity means that no quote is open, as no depth exceeds it.
  let quoteDepth = Number.POSITIVE_INFINITY;
  for (const block of keepTablesWhole(blocks)) {
    const { depth, annotations_text, annotations_blocks, annotations_marks } = block;
    // The block of a quote has the text of all that lies in it.
    if (depth > quoteDepth) continue;
    const context = contextFactory.createForBlock({ ...block, tree_depth: depth });
    // The order matters, since the two are spread into the call as separate arguments: blocks
    // first, then marks.
    const annotations = [annotations_blocks, annotations_marks] as const;
    const { output } = renderBlockAnnotations(
      block.content,
      ...annotations,
      registry,
      context,
      annotations_text,
    );
    const isQuote = context.currentBlock.metadata.blockType === "blockquote";
    // After a quote at depth 2, blocks at depth 3 or 4 are skipped until one at depth 2 or less
    // follows. Skipped blocks don't get here, so a quote within a quote can't change the depth.
    quoteDepth = isQuote ? depth : Number.POSITIVE_INFINITY;
    // The separator leads the block instead of ending it, as it isn't known yet whether another
    // one follows.
    yield separator + renderBlockToMarkdown({ ...block, transformed_content: output });
    separator = "\n";
  }
}
