import { itemNumberOf } from "../documents/item-number.ts";
import { type PlainRecord, parseRecord, recordOf, textOf } from "../values.ts";
import { type AnnotatedText, attributesOf, BLOCK_MARKER, putInto } from "./annotated-text.ts";
import { notePropertiesOf } from "./note-properties.ts";
import { dateTasks } from "./text/date-tasks.ts";
import { joinCrossedOut } from "./text/join-crossed-out.ts";
import { linkNotes, withoutWikiLinks } from "./text/link-notes.ts";
import { nameFootnotes } from "./text/name-footnotes.ts";
import { placeFiles } from "./text/place-files.ts";
import { typedCommandOf } from "./text/typed-command.ts";
import { writtenMarkdownOf } from "./text/written-markdown.ts";

/** Columns of a block. The annotations and the metadata are JSON text, or what was read from it. */
export interface StoredText {
  readonly content: string;
  readonly annotations_text?: string | null | undefined;
  readonly annotations_blocks?: string | readonly unknown[] | null | undefined;
  readonly annotations_marks?: string | readonly unknown[] | null | undefined;
  readonly metadata?: unknown;
}

/** Of code or data: each of its characters has its place. */
const WHOLE_FILES: readonly unknown[] = ["user_attachment", "project_document_content"];
const NOTES_BELOW: readonly unknown[] = ["footnote", "endnote", "comment"];

/**
 * What a block holds, for all who read it. Much of that stands beside its text: that it is a task, and when that is due,
 * its number, the title of a callout, which notes its links lead to, and where its pictures belong.
 */
export function readText(stored: StoredText): AnnotatedText {
  const metadata =
    typeof stored.metadata === "string" ? (parseRecord(stored.metadata) ?? {}) : recordOf(stored.metadata);
  const command = typedCommandOf(stored.content, metadata);
  if (command) return toParagraph(command);
  const entities = listOf(metadata.component_entities).map(recordOf);
  const annotated = {
    // What hasn't been annotated yet is read as it was written.
    text: stored.annotations_text || stored.content,
    blocks: listOf(stored.annotations_blocks).map(recordOf),
    marks: listOf(stored.annotations_marks).map(recordOf),
  };
  const marked = nameFootnotes(joinCrossedOut(annotated));
  const linked = placeFiles(linkNotes(marked, entities), entities);
  const read = addNoted(dateTasks(linked, entities), metadata);
  const written = writtenMarkdownOf(stored.content, metadata, read.blocks);
  return written === undefined ? read : { ...read, written };
}

const toParagraph = (text: string): AnnotatedText => ({
  text: BLOCK_MARKER + text,
  blocks: [{ type: "paragraph", parents: [], attributes: {} }],
  marks: [],
});

/** Importers note beside a text that it is a quotation, a task, a heading or a rule. */
function addNoted(read: AnnotatedText, metadata: PlainRecord): AnnotatedText {
  const { blockType, shape, markerType, title, calloutType, rawType, fold } = metadata;
  const { kind, listMarker, ":block/heading": headingLevel } = recordOf(metadata.original);
  const source = recordOf(metadata.processed_data);
  if (blockType === "frontmatter") return toProperties(read, metadata);
  // Nothing annotates it: its text would be shown.
  if (blockType === "thematicBreak" || (read.blocks.length === 0 && /^-{3,}$/.test(read.text)))
    return {
      text: BLOCK_MARKER,
      blocks: [{ type: "horizontal_rule", parents: [], attributes: {} }],
      marks: [],
    };
  const number = itemNumberOf(metadata);
  if (read.blocks.length === 0 && number) {
    return putInto("list_item", { depth: 0, markerType: "number", label: number }, read);
  }
  if (typeof listMarker === "string") {
    const attributes = { depth: 0, markerType: number ? "number" : "bullet", label: listMarker };
    return changeFirst(read, "paragraph", { type: "list_item", attributes });
  }
  if (kind === "heading")
    return changeFirst(read, "paragraph", { type: "heading", attributes: { level: 2 } });
  if (markerType === "checkbox") {
    return changeFirst(read, "list_item", {
      attributes: { markerType, isChecked: metadata.isChecked === true },
    });
  }
  if (Number(headingLevel) > 0) {
    const level = Number(headingLevel);
    // Nothing is around an attribute.
    if (read.blocks[0]?.type === "roam_attribute") return putInto("heading", { level }, read);
    return changeFirst(read, "paragraph", { type: "heading", attributes: { level } });
  }
  // What somebody marked on a page are the words of that.
  if (listOf(shape)[2] === "highlight")
    return putInto("blockquote", { color: recordOf(recordOf(metadata.entity).properties).color }, read);
  if (blockType === "blockquote") return putInto("blockquote", {}, read);
  // Texts that an earlier version has annotated lack it.
  if (blockType === "callout" && read.blocks[0]?.type !== "callout")
    return putInto("callout", { title: withoutWikiLinks(textOf(title)), calloutType, rawType, fold }, read);
  if (source.contentType === "raw" && WHOLE_FILES.includes(source.blockType))
    return { ...read, blocks: read.blocks.map((block) => ({ ...block, type: "fence" })) };
  if (NOTES_BELOW.includes(source.blockType)) {
    const { label } = attributesOf(read.blocks[0] ?? {});
    return changeFirst(read, "list_item", { attributes: { footnote: label } });
  }
  return read;
}

/** The text is YAML, which few want to read: the attribute `properties` has the names and values as people read them. */
function toProperties({ text }: AnnotatedText, metadata: PlainRecord): AnnotatedText {
  const attributes = { properties: notePropertiesOf(metadata) };
  return {
    text: BLOCK_MARKER + text.replace(/^---\n|\n---$/g, ""),
    blocks: [{ type: "frontmatter", parents: [], attributes }],
    marks: [],
  };
}

function changeFirst(read: AnnotatedText, type: string, changes: PlainRecord): AnnotatedText {
  const index = read.blocks.findIndex((block) => block.type === type);
  if (index < 0) return read;
  const block = read.blocks[index]!;
  const attributes = { ...attributesOf(block), ...attributesOf(changes) };
  return { ...read, blocks: read.blocks.with(index, { ...block, ...changes, attributes }) };
}

function listOf(value: unknown): readonly unknown[] {
  if (Array.isArray(value)) return value;
  if (typeof value !== "string" || value === "") return [];
  try {
    const list: unknown = JSON.parse(value);
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}
