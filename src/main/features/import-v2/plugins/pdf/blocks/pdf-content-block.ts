import { createHash } from "node:crypto";
import type { PlainRecord } from "../../../../../../../shared/values.ts";
import type { BlockMetadata } from "../../../framework/block-metadata.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../shared/vocabulary/property-flags.ts";
import { DocumentShapes } from "../../../shared/vocabulary/shapes.ts";
import type { PdfLogicalBlock } from "./blockify-pdf-text.ts";
import type { PdfLogicalKind } from "./classify-pdf-line.ts";
import { normalizeIdentityText } from "./normalize-identity-text.ts";

export interface PdfContentBlockPlace {
  /** From which the names of the blocks are made. */
  readonly rootSourceUid: string;
  readonly container: string;
  readonly archiveName: string;
  /** Its place among the chosen files. */
  readonly importFileIndex: number;
  readonly ctime: Date;
  readonly mtime: Date;
}

const BLOCK_TYPES: Partial<Record<PdfLogicalKind, string>> = {
  heading: "pdf_heading",
  list_item: "pdf_list_item",
};
/** By these the window draws texts. */
const TEXT_TYPES = { heading: "heading", list_item: "listItem", paragraph: "paragraph" };
const UID_DIGITS = 24;

export const pdfLogicalBlockType = (kind: PdfLogicalKind): string => BLOCK_TYPES[kind] ?? "pdf_paragraph";

export function createPdfContentBlock(
  block: PdfLogicalBlock,
  place: PdfContentBlockPlace,
): PluginBlockOutput {
  const { kind, content, namingText, occurrenceIndex, sequence } = block;
  const { rootSourceUid, container, archiveName, importFileIndex, ctime, mtime } = place;
  const blockType = pdfLogicalBlockType(kind);
  const { sourcePageStart, sourcePageEnd, sourcePages, sourceTextItemCount } = block;
  const { wordCount, characterCount, headingLevel, listType, listLevel } = block;
  return {
    source_uid: generatePdfContentBlockSourceUid({
      rootSourceUid,
      blockType,
      content: namingText,
      occurrenceIndex,
    }),
    content,
    ctime,
    mtime,
    container,
    sequence,
    structure_type: "sequence",
    is_boundary: false,
    is_entry: false,
    metadata: {
      ...extractPdfContentBlockEntity({ block }),
      blockType: TEXT_TYPES[kind],
      original: createPdfContentBlockOriginal(block),
      processed_data: {
        datasource: "pdf",
        blockType,
        archiveName,
        sourceFileIndex: importFileIndex,
        sourcePageStart,
        sourcePageEnd,
        sourcePages,
        sourceTextItemCount,
        wordCount,
        characterCount,
        headingLevel,
        listType,
        listLevel,
      },
    },
  };
}

export function extractPdfContentBlockEntity({ block }: { readonly block: PdfLogicalBlock }): BlockMetadata {
  const { heading, listItem, paragraph } = DocumentShapes.item;
  const shapes = { heading, list_item: listItem, paragraph };
  return {
    entity: {
      type: EntityType.DocumentBlock,
      subtype: "pdf",
      variant: pdfLogicalBlockVariant(block),
      properties: mapPdfContentBlockProperties({ block }),
    },
    shape: shapes[block.kind](),
    propertyFlags: DEFAULT_PROPERTY_FLAGS,
  };
}

/** The marker of a list's item isn't part of its text. */
export function createPdfContentBlockOriginal({ kind, lineCount, listMarker }: PdfLogicalBlock): PlainRecord {
  return { kind, lineCount, ...(listMarker !== undefined && { listMarker }) };
}

export function generatePdfContentBlockSourceUid({
  rootSourceUid,
  blockType,
  content,
  occurrenceIndex,
}: Readonly<Record<"rootSourceUid" | "blockType" | "content", string>> & {
  readonly occurrenceIndex: number;
}): string {
  const digest = createHash("sha256")
    .update(normalizeIdentityText(content))
    .digest("hex")
    .slice(0, UID_DIGITS);
  return `${rootSourceUid}#${blockType}:${digest}:${occurrenceIndex}`;
}

const pdfLogicalBlockVariant = ({ kind, listType }: PdfLogicalBlock): string =>
  listType ? `${listType}-list-item` : kind;

function mapPdfContentBlockProperties({ block }: { readonly block: PdfLogicalBlock }): PlainRecord {
  const { sourcePageStart: page_start, sourcePageEnd: page_end, wordCount: word_count } = block;
  return { page_start, page_end, word_count };
}
