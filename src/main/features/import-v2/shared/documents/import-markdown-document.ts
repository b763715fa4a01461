import type { BlockMetadata } from "../../framework/block-metadata.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import { sourceTimeOrEpoch } from "../../framework/source-time-or-epoch.ts";
import { blockifyMarkdown } from "../markdown/blockify-markdown.ts";
import type { MarkdownBlock } from "../markdown/markdown-walk.ts";
import { writtenTextOf } from "../markdown/written-text-of.ts";
import { EntityType } from "../vocabulary/entity-type.ts";
import { mapBlockTypeToShape } from "../vocabulary/map-block-type-to-shape.ts";
import { computeChildPropertyFlags, markdownPropertyFlags } from "../vocabulary/markdown-property-flags.ts";
import { DocumentShapes } from "../vocabulary/shapes.ts";
import type { DocumentPlace, PictureContext, StoredPictures } from "./stored-pictures.ts";

export interface MarkdownDocument extends DocumentPlace {
  /**
   * The name of its first block, from which those of all others are made. It must be the same at every import of the
   * same source, and differ from that of every other document in it: an id that the source gives, or the path in it.
   */
  readonly id: string;
  readonly markdown: string;
  /** None when the source doesn't tell. */
  readonly ctime?: Date | null | undefined;
  readonly mtime?: Date | null | undefined;
  /** What else is known of the document, for its first block. */
  readonly metadata?: BlockMetadata;
}

/**
 * Makes the blocks of a document out of markdown, the first with its title. Its pictures join those of the import, whose
 * files the importer hands on with `getResources`. It is there for new importers: the older ones name their blocks in
 * ways of their own, which vaults know them by.
 */
export async function importMarkdownDocument(
  document: MarkdownDocument,
  pictures: StoredPictures,
  context: PictureContext,
): Promise<PluginBlockOutput[]> {
  const { id, title, markdown, folder } = document;
  const ctime = sourceTimeOrEpoch(document.ctime);
  const mtime = sourceTimeOrEpoch(document.mtime ?? ctime);
  const { blocks } = await blockifyMarkdown(markdown, title, folder, {
    flavor: "gfm",
    includeDefinitions: true,
    stableIdContext: {
      noteId: id,
      noteTitle: title,
      noteCreated: ctime.toISOString(),
      noteModified: mtime.toISOString(),
      notePath: folder,
    },
    defaultCtime: ctime,
    defaultMtime: mtime,
  });
  const [first, ...others] = blocks;
  const described = [describeDocument(first!, document), ...others.map(describePart)];
  return pictures.takeFrom(described, document, context);
}

function describeDocument(
  block: MarkdownBlock,
  { title, markdown, metadata }: MarkdownDocument,
): PluginBlockOutput {
  const { entity = { type: EntityType.Document, subtype: "document" } } = metadata ?? {};
  return {
    ...block,
    metadata: {
      ...block.metadata,
      shape: DocumentShapes.container.file(),
      propertyFlags: markdownPropertyFlags(markdown),
      ...metadata,
      entity: { ...entity, properties: { title, ...entity.properties } },
      // An asterisk in a title is one.
      processed_data: { ...metadata?.processed_data, contentType: "raw" },
    },
  };
}

/** Its text is markdown even in a source whose other texts are not. */
function describePart(block: MarkdownBlock): PluginBlockOutput {
  const { metadata } = block;
  return {
    ...block,
    metadata: {
      ...metadata,
      shape: mapBlockTypeToShape(metadata.blockType),
      propertyFlags: computeChildPropertyFlags(writtenTextOf(block), metadata.blockType),
      processed_data: { parserDatasource: "markdown" },
    },
  };
}
