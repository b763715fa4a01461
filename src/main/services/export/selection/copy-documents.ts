/*
 * Turns each document of a project into Markdown blocks and writes them as rows of the working
 * database, one batch per document. The uids that blockifyMarkdown gives are replaced by running
 * numbers, which containers refer to as well. The tree metadata is computed once, after the last
 * batch, since it needs the rows in place.
 */
import { MARKDOWN } from "../../../../../shared/datasources/sources/markdown.ts";
import { kestruneBlockParser, plainBlockText } from "../../../features/import-v2/parsing/parse-block.ts";
import { textDatasourceOf } from "../../../features/import-v2/parsing/text-datasource.ts";
import { blockifyMarkdown } from "../../../features/import-v2/shared/markdown/blockify-markdown.ts";
import type { MarkdownBlock } from "../../../features/import-v2/shared/markdown/markdown-walk.ts";
import { EntityType } from "../../../features/import-v2/shared/vocabulary/entity-type.ts";
import { type ReadDocument, readDocuments } from "../../projects/documents/read-documents.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { NewSourceBlock } from "../working-database/rows.ts";

/** What is written in a project leaves as notes that were written in Markdown do. Answers how many blocks there are. */
export async function copyDocuments(
  { vaultDb, tempDb, cancellationToken }: ExportStageContext,
  datastore: number,
  chosen?: ReadonlySet<number>,
): Promise<number> {
  // Also the highest id given so far. Numbers start at 1, so the working database must not hold
  // blocks yet.
  let copied = 0;
  for (const [sequence, document] of readDocuments(vaultDb.db, datastore, chosen).entries()) {
    cancellationToken.throwIfCancelled();
    // The first block stands for the document itself, and the others lie beneath it. Only the
    // first takes the document's position among all as its sequence.
    const [root, ...parts] = await toBlocks(document);
    const blocks = [{ ...describeRoot(root!, document), sequence }, ...parts];
    // All ids of a document are known before its first row is made, so a container is found
    // wherever it stands in the list. If the first document has 3 blocks, they get 1 to 3, and the
    // next document starts at 4.
    const ids = new Map(blocks.map(({ source_uid }, index) => [source_uid, copied + index + 1]));
    await tempDb.insertSourceBlocksBatch(blocks.map((block) => toRow(block, ids)));
    copied += blocks.length;
  }
  await tempDb.computeTreeMetadata();
  return copied;
}

async function toBlocks({
  id,
  name,
  markdown,
  createdTime,
  editedTime,
}: ReadDocument): Promise<MarkdownBlock[]> {
  // Both dates go in twice: as text in the context for stable ids, and as the dates of blocks that
  // bring none of their own.
  const defaultCtime = new Date(createdTime);
  const defaultMtime = new Date(editedTime);
  const { blocks } = await blockifyMarkdown(markdown, name, name, {
    flavor: "gfm",
    includeDefinitions: true,
    keepsLayout: true,
    stableIdContext: {
      noteId: id,
      noteTitle: name,
      notePath: name,
      noteCreated: defaultCtime.toISOString(),
      noteModified: defaultMtime.toISOString(),
    },
    defaultCtime,
    defaultMtime,
  });
  return blocks;
}

/**
 * Replaces entity and processed_data and keeps the remaining metadata as blockifyMarkdown made it.
 */
const describeRoot = (block: MarkdownBlock, { name: title }: ReadDocument): MarkdownBlock => ({
  ...block,
  metadata: {
    ...block.metadata,
    entity: { type: EntityType.Document, subtype: "document", properties: { title } },
    // An asterisk in a title is one.
    processed_data: { title, contentType: "raw" },
  },
});

/**
 * A container must be a block of the same document, as the ids cover no other. Null stays null and
 * marks the outermost block.
 */
function toRow(block: MarkdownBlock, ids: ReadonlyMap<string, number>): NewSourceBlock {
  const { source_uid, content, metadata, container, sequence, ctime, mtime } = block;
  const { text, blocks, marks } = parse(block);
  return {
    _id: ids.get(source_uid)!,
    source_uid,
    content,
    sequence,
    container: container === null ? null : ids.get(container)!,
    annotations_text: text,
    annotations_blocks: JSON.stringify(blocks),
    annotations_marks: JSON.stringify(marks),
    metadata: JSON.stringify(metadata),
    ctime: ctime.getTime(),
    mtime: mtime.getTime(),
  };
}

/**
 * A block that the parser fails on is kept as plain text, so it doesn't end the copying of all
 * documents.
 */
function parse({ content, metadata }: MarkdownBlock) {
  try {
    return kestruneBlockParser(content, textDatasourceOf(metadata) ?? MARKDOWN.id, metadata);
  } catch {
    return plainBlockText(content);
  }
}
