import {
  type AnnotatedText,
  attributesOf,
  BLOCK_MARKER,
  putInto,
} from "../../../../../shared/reading/annotated-text.ts";
import { readText } from "../../../../../shared/reading/read-text.ts";
import type { TaskDates } from "../../../../../shared/reading/text/date-tasks.ts";
import { type Edit, editText } from "../../../../../shared/reading/text/edit-text.ts";
import { writeTaskDates } from "../../../../../shared/reading/text/write-task-dates.ts";
import { type PlainRecord, recordOf } from "../../../../../shared/values.ts";
import { EntityType } from "../../../features/import-v2/shared/vocabulary/entity-type.ts";
import { findNamedNote } from "./rules/linked-page.ts";
import { setCodeApart } from "./set-code-apart.ts";
import type { TransformContext } from "./transform-context.ts";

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
const MARKERS = new RegExp(BLOCK_MARKER, "g");
const TOOL_CALLS: ReadonlySet<unknown> = new Set(["tool_use", "assistant_tool_use"]);

/** What a block holds, as everybody reads it, in a form that the rules of all formats can write. */
export function readBlock(stored: AnnotatedText, content: string, context: TransformContext): AnnotatedText {
  const { metadata } = context.currentBlock;
  const processed = recordOf(metadata.processed_data);
  if (
    processed.contentType === "raw" &&
    CODE_TYPES.has(processed.blockType) &&
    stored.blocks.every(isParagraph)
  )
    return toCode(stored, processed);
  const { text, blocks, marks } = setCodeApart(stored, context);
  const read = readText({
    content,
    annotations_text: text,
    annotations_blocks: blocks,
    annotations_marks: marks,
    metadata,
  });
  // The link to an attachment bears its name already. In notes for Evernote, it has none.
  if (context.targetFormat !== "enex" && isNameOfAttachment(read, metadata))
    return { text: BLOCK_MARKER, blocks: read.blocks.slice(1), marks: [] };
  if (read.blocks[0]?.type === "frontmatter") {
    return fence(text.replaceAll(BLOCK_MARKER, "").replace(/^---\n|\n---$/g, ""), "yaml");
  }
  return tellDates(withoutPlacedFiles({ ...read, marks: read.marks.map(leadAsWritten) }));
}

function isNameOfAttachment({ text, blocks }: AnnotatedText, { entity }: PlainRecord): boolean {
  const [, file, ...others] = blocks;
  if (!file || others.length > 0 || recordOf(entity).type !== EntityType.Attachment) return false;
  const { mediaType, filename } = attributesOf(file);
  return mediaType === "document" && text === `${BLOCK_MARKER}${filename}${BLOCK_MARKER}`;
}

const isParagraph = ({ type }: PlainRecord): boolean => type === "paragraph";

function toCode({ text }: AnnotatedText, { blockType, toolName }: PlainRecord): AnnotatedText {
  const code = text.split(BLOCK_MARKER).filter(Boolean).join("\n");
  const fenced = fence(code);
  return TOOL_CALLS.has(blockType) && typeof toolName === "string"
    ? putInto("tool_use", { toolName }, fenced)
    : fenced;
}

const fence = (code: string, language = ""): AnnotatedText => ({
  text: BLOCK_MARKER + code,
  blocks: [{ type: "fence", parents: [], attributes: { language } }],
  marks: [],
});

/** Files that stand in the text aren't listed beside it as well. */
function withoutPlacedFiles(read: AnnotatedText): AnnotatedText {
  const isPlaced = (block: PlainRecord) => Boolean(attributesOf(block).isPlaced);
  if (!read.blocks.some(isPlaced)) return read;
  const markers = Array.from(read.text.matchAll(MARKERS), ({ index }) => index);
  const edits = markers.flatMap((start, index): Edit[] =>
    isPlaced(read.blocks[index] ?? {}) ? [{ start, end: start + BLOCK_MARKER.length, text: "" }] : [],
  );
  return { ...editText(read, edits), blocks: read.blocks.filter((block) => !isPlaced(block)) };
}

/** No format has a place for them, so they stand behind the text of their task. */
function tellDates(read: AnnotatedText): AnnotatedText {
  if (!read.blocks.some((block) => attributesOf(block).dates)) return read;
  let place = 0;
  const edits = read.text.split(BLOCK_MARKER).flatMap((piece, index): Edit[] => {
    const end = place + piece.trimEnd().length;
    place += piece.length + BLOCK_MARKER.length;
    const { dates } = attributesOf(read.blocks[index - 1] ?? {});
    return dates ? [{ start: end, end, text: ` (${writeTaskDates(dates as TaskDates)})` }] : [];
  });
  return editText(read, edits);
}

/** The places of files are found by the paths that lead there, such as "../plans/May.md". */
function leadAsWritten(mark: PlainRecord): PlainRecord {
  const attributes = attributesOf(mark);
  const { written } = attributes;
  if (mark.type !== "link" || !written || findNamedNote(attributes) !== undefined) return mark;
  return { ...mark, attributes: { ...attributes, url: written } };
}
