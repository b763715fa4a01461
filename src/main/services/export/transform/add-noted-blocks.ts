import { itemNumberOf } from "../../../../../shared/documents/item-number.ts";
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { BLOCK_MARKER } from "../../../features/import-v2/parsing/annotation-types.ts";
import { EntityType } from "../../../features/import-v2/shared/vocabulary/entity-type.ts";
import { attributesOf } from "./annotation-records.ts";
import type { TransformContext } from "./transform-context.ts";

/** A text with the records of what is in it. */
export interface AnnotatedText {
  readonly text: string;
  readonly blocks: readonly PlainRecord[];
  readonly marks: readonly PlainRecord[];
}

/** Their texts are code, output or data: each character has its place. */
const CODE_TYPES: ReadonlySet<unknown> = new Set([
  "tool_use",
  "tool_result",
  "assistant_tool_use",
  "assistant_tool_result",
  // What the program itself tells, such as the output of a hook.
  "lifecycle",
  "user_attachment",
  "project_document_content",
]);
const TOOL_CALLS: ReadonlySet<unknown> = new Set(["tool_use", "assistant_tool_use"]);

/** The import keeps some of what a text is beside it: that it is code, a quotation, a task or a heading. */
export function addNotedBlocks(
  annotated: AnnotatedText,
  { currentBlock: { metadata }, targetFormat }: TransformContext,
): AnnotatedText {
  const { blocks } = annotated;
  const { blockType, shape, markerType, isChecked, title, calloutType, rawType, fold } = metadata;
  const processed = isRecord(metadata.processed_data) ? metadata.processed_data : {};
  const original = isRecord(metadata.original) ? metadata.original : {};
  if (processed.contentType === "raw" && CODE_TYPES.has(processed.blockType) && blocks.every(isParagraph)) {
    return toCode(annotated, processed);
  }
  // The link to an attachment bears its name already. In notes for Evernote, it has none.
  if (targetFormat !== "enex" && isNameOfAttachment(annotated, metadata))
    return { text: BLOCK_MARKER, blocks: blocks.slice(1), marks: [] };
  if (blockType === "thematicBreak")
    return { text: BLOCK_MARKER, blocks: [toBlock("horizontal_rule")], marks: [] };
  if (blockType === "frontmatter") return fence(annotated.text.replace(/^---\n|\n---$/g, ""), "yaml");
  if (blocks.length === 0) return annotated;
  if (blockType === "blockquote" || (Array.isArray(shape) && shape[2] === "highlight")) {
    return putInto("blockquote", {}, annotated);
  }
  // Texts that an earlier version has annotated lack it.
  if (blockType === "callout" && blocks[0]?.type !== "callout")
    return putInto("callout", { title, calloutType, rawType, fold }, annotated);
  if (markerType === "checkbox") {
    const task = { markerType, isChecked: isChecked === true };
    return { ...annotated, blocks: changeFirst(blocks, "list_item", { attributes: task }) };
  }
  const { listMarker: label, ":block/heading": headingLevel } = original;
  if (typeof label === "string") {
    const attributes = { depth: 0, markerType: itemNumberOf(metadata) ? "number" : "bullet", label };
    return { ...annotated, blocks: changeFirst(blocks, "paragraph", { type: "list_item", attributes }) };
  }
  const level = Number(headingLevel);
  if (level > 0) {
    // Nothing is around an attribute.
    if (blocks[0]?.type === "roam_attribute") return putInto("heading", { level }, annotated);
    const heading = { type: "heading", attributes: { level } };
    return { ...annotated, blocks: changeFirst(blocks, "paragraph", heading) };
  }
  return annotated;
}

function isNameOfAttachment({ text, blocks }: AnnotatedText, { entity }: PlainRecord): boolean {
  const [, file, ...others] = blocks;
  if (!file || others.length > 0 || !isRecord(entity) || entity.type !== EntityType.Attachment) return false;
  const { mediaType, filename } = attributesOf(file);
  return mediaType === "document" && text === `${BLOCK_MARKER}${filename}${BLOCK_MARKER}`;
}

const isParagraph = ({ type }: PlainRecord): boolean => type === "paragraph";

const toBlock = (
  type: string,
  attributes: PlainRecord = {},
  parents: readonly string[] = [],
): PlainRecord => ({ type, attributes, parents, selfClosing: false });

function toCode({ text }: AnnotatedText, { blockType, toolName }: PlainRecord): AnnotatedText {
  const code = text.split(BLOCK_MARKER).filter(Boolean).join("\n");
  const fenced = fence(code);
  return TOOL_CALLS.has(blockType) && typeof toolName === "string"
    ? putInto("tool_use", { toolName }, fenced)
    : fenced;
}

const fence = (code: string, language = ""): AnnotatedText => ({
  text: BLOCK_MARKER + code,
  blocks: [toBlock("fence", { language })],
  marks: [],
});

/** The block of a quotation holds only what stands in it. */
function putInto(
  type: string,
  attributes: PlainRecord,
  { text, blocks, marks }: AnnotatedText,
): AnnotatedText {
  return {
    text: BLOCK_MARKER + text,
    blocks: [
      toBlock(type, attributes),
      ...blocks.map((block) => ({
        ...block,
        parents: [type, ...(Array.isArray(block.parents) ? block.parents : [])],
      })),
    ],
    marks: marks.map((mark) => ({
      ...mark,
      range: String(mark.range).replace(/\d+/g, (place) => String(Number(place) + BLOCK_MARKER.length)),
    })),
  };
}

function changeFirst(
  blocks: readonly PlainRecord[],
  type: string,
  changes: PlainRecord,
): readonly PlainRecord[] {
  const index = blocks.findIndex((block) => block.type === type);
  if (index < 0) return blocks;
  const block = blocks[index]!;
  const attributes = { ...attributesOf(block), ...attributesOf(changes) };
  return blocks.with(index, { ...block, ...changes, attributes });
}
