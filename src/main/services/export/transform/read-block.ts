import { FILESYSTEM } from "../../../../../shared/datasources/sources/filesystem.ts";
import { MARKDOWN } from "../../../../../shared/datasources/sources/markdown.ts";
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
import { type PlainRecord, recordOf, textOf } from "../../../../../shared/values.ts";
import { EntityType } from "../../../features/import-v2/shared/vocabulary/entity-type.ts";
import { storedNameIn } from "../selection/stored-files.ts";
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
/** Their notes link to each other by their names. */
const NAMING_SOURCES: ReadonlySet<string> = new Set([MARKDOWN.id, FILESYSTEM.id]);
/** `[[Plans#May|this one]]` */
const NAMED_NOTE = /\[\[([^[\]\n|]+?)\\?(?:\|[^[\]\n]*)?\]\]/g;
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
    metadata: withNamedNotes(text, context),
  });
  // The link to an attachment bears its name already. In notes for Evernote, it has none.
  if (context.targetFormat !== "enex" && isNameOfAttachment(read, metadata))
    return { text: BLOCK_MARKER, blocks: read.blocks.slice(1), marks: [] };
  if (read.blocks[0]?.type === "frontmatter") {
    return fence(text.replaceAll(BLOCK_MARKER, "").replace(/^---\n|\n---$/g, ""), "yaml");
  }
  return tellDates(withoutPlacedFiles(read, context));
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

/** Files that stand in the text, or to which it links, aren't listed beside it as well. */
function withoutPlacedFiles(read: AnnotatedText, context: TransformContext): AnnotatedText {
  const listed = read.blocks.map(attributesOf).filter(({ source }) => source === "metadata");
  if (listed.length === 0) return read;
  const linked = findLinkedFiles(read, context);
  const isPlaced = (block: PlainRecord) => {
    const { isPlaced: isShown, source, resource_uri } = attributesOf(block);
    return Boolean(isShown) || (source === "metadata" && linked.has(storedNameIn(String(resource_uri))));
  };
  if (!read.blocks.some(isPlaced)) return read;
  const markers = Array.from(read.text.matchAll(MARKERS), ({ index }) => index);
  const edits = markers.flatMap((start, index): Edit[] =>
    isPlaced(read.blocks[index] ?? {}) ? [{ start, end: start + BLOCK_MARKER.length, text: "" }] : [],
  );
  return { ...editText(read, edits), blocks: read.blocks.filter((block) => !isPlaced(block)) };
}

/** Notes for Evernote hold their files, and can't link to them. */
function findLinkedFiles(
  { marks }: AnnotatedText,
  context: TransformContext,
): ReadonlySet<string | undefined> {
  const links = context.targetFormat === "enex" ? [] : marks.filter(({ type }) => type === "link");
  const targets = links.map((mark) => context.findTarget({ link: textOf(attributesOf(mark).url) }));
  return new Set(targets.flatMap((target) => (target?.kind === "file" ? target.storedName : [])));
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

/**
 * Older imports don't tell which notes a text refers to by their names, and what is written in a project has no import.
 * Whether `[[1, 2]]` is a link or code shows in whether there is such a note.
 */
function withNamedNotes(
  text: string,
  { currentBlock, sourceFormat, findTarget }: TransformContext,
): PlainRecord {
  const { metadata } = currentBlock;
  const mayName = NAMING_SOURCES.has(sourceFormat) && metadata.blockType !== "code";
  if (!mayName || !text.includes("[[")) return metadata;
  const known = Array.isArray(metadata.component_entities) ? metadata.component_entities : [];
  const names = new Set(Array.from(text.matchAll(NAMED_NOTE), ([, name = ""]) => name.trim()));
  const notes = Array.from(names).filter((link) => findTarget({ link, isByName: true })?.kind === "document");
  if (notes.length === 0) return metadata;
  const added = notes.map((link) => ({
    entity_subtype: "markdown-note",
    entity_properties: { asset_uri: link, target_uid: link.replace(/#.*$/s, "") },
  }));
  // What the import has told holds.
  return { ...metadata, component_entities: [...added, ...known] };
}
