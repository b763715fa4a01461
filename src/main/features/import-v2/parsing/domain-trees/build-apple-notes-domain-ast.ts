import type { PlainRecord } from "../../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { MediaNodeKind } from "../augment-tree-with-metadata-media.ts";
import { buildPlainTextDomainAst } from "../build-plain-text-domain-ast.ts";
import type { ParsedTree } from "../parsed-tree.ts";
import {
  type AppleNotesCharacterRun,
  type AppleNotesParagraph,
  appleNotesParagraphSchema,
  ParagraphStyleType,
} from "./apple-notes-paragraph.ts";
import { type DomainNode, linkNode, parentNode, textNode } from "./tree-nodes.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.import-v2.apple-notes-content");

const PREVIEW_CHARACTERS = 80;

const HEADING_DEPTHS: ReadonlyMap<unknown, number> = new Map([
  [ParagraphStyleType.TITLE, 1],
  [ParagraphStyleType.HEADING, 2],
  [ParagraphStyleType.SUBHEADING, 3],
]);
const LIST_STYLES: ReadonlySet<unknown> = new Set([
  ParagraphStyleType.DOTTED_LIST,
  ParagraphStyleType.DASHED_LIST,
  ParagraphStyleType.NUMBERED_LIST,
  ParagraphStyleType.CHECKBOX,
]);
/** By their numbers, from 1 on. */
const HIGHLIGHT_COLORS = ["purple", "pink", "orange", "mint", "blue"];

const MEDIA_KINDS: readonly (readonly [kind: MediaNodeKind, prefixes: readonly string[]])[] = [
  ["image", ["public.image", "public.jpeg", "public.png", "public.heic"]],
  ["video", ["public.movie", "public.mpeg", "public.video", "com.apple.quicktime-movie"]],
  ["audio", ["public.audio", "public.mp3", "com.apple.m4a-audio"]],
];

/** The text of such a block is the JSON of one paragraph, which nobody wants to read as it is. */
export function buildAppleNotesDomainAst(text: string, metadata?: PlainRecord): ParsedTree {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (error) {
    logger.debug("Apple Notes content fallback to plain text (invalid JSON)", {
      reason: "invalid-json",
      errorName: error instanceof Error ? error.name : "unknown",
      ...describe(text),
    });
    return buildPlainTextDomainAst(text);
  }
  // A note may be called "2024".
  if (typeof value !== "object" || value === null) return buildPlainTextDomainAst(text);
  const { data: paragraph, error } = appleNotesParagraphSchema.safeParse(value);
  if (error) {
    logger.warn("Apple Notes paragraph schema mismatch; emitting empty paragraph to avoid raw JSON leakage", {
      reason: "schema-validation",
      errorMessage: error.message || "unknown",
      ...describe(text),
    });
  }
  const node = paragraph
    ? appleNotesParagraphToNode(paragraph, metadata?.datastoreId)
    : parentNode("paragraph");
  return { type: "DomainAST", ast: parentNode("root", node), tool: "custom" };
}

export function appleNotesParagraphToNode(paragraph: AppleNotesParagraph, datastoreId?: unknown): DomainNode {
  const node = toUnquotedNode(paragraph, datastoreId);
  return paragraph.blockQuoteLevel ? parentNode("blockquote", node) : node;
}

function toUnquotedNode(paragraph: AppleNotesParagraph, datastoreId: unknown): DomainNode {
  const { text, paragraphStyle, checklistDone, listNumber, characterRuns } = paragraph;
  if (paragraphStyle === ParagraphStyleType.MONOSPACED) return { type: "code", value: text };
  const inline = characterRuns?.length
    ? characterRuns.map((run) => appleNotesRunToNode(run, datastoreId))
    : [textNode(text)];
  const depth = HEADING_DEPTHS.get(paragraphStyle);
  if (depth !== undefined) return { ...parentNode("heading", ...inline), depth };
  const body = parentNode("paragraph", ...inline);
  if (!LIST_STYLES.has(paragraphStyle)) return body;
  const isTask = paragraphStyle === ParagraphStyleType.CHECKBOX;
  const item = { ...parentNode("listItem", body), ...(isTask && { checked: checklistDone ?? false }) };
  const ordered = paragraphStyle === ParagraphStyleType.NUMBERED_LIST;
  return { ...parentNode("list", item), ordered, ...(listNumber && { start: listNumber }) };
}

export function appleNotesRunToNode(run: AppleNotesCharacterRun, datastoreId?: unknown): DomainNode {
  const { attachmentIdentifier, attachmentTypeUti, attachmentName, emphasis, noteLink } = run;
  if (run.isAttachmentPlaceholder) {
    if (noteLink) return linkNode(addressOf(noteLink, datastoreId), textNode(run.noteTitle || noteLink));
    const token = run.hashtag || run.mention;
    if (token || !attachmentIdentifier) return textNode(token || run.text);
    const filename = attachmentName || undefined;
    const data = { attachmentIdentifier, attachmentTypeUti, filename, source: "content" };
    return { type: mediaKindFromUti(attachmentTypeUti), data };
  }
  let node = textNode(run.text);
  if (run.link) node = linkNode(addressOf(run.link, datastoreId), node);
  if (emphasis && emphasis > 0) {
    node = { ...parentNode("highlight", node), color: HIGHLIGHT_COLORS[emphasis - 1] ?? "unknown" };
  }
  if (run.isSuperscript) node = parentNode("superscript", node);
  if (run.isSubscript) node = parentNode("subscript", node);
  if (run.isUnderlined) node = { ...parentNode("wordStyledSpan", node), style: { underline: true } };
  if (run.isStrikethrough) node = parentNode("delete", node);
  if (run.isItalic) node = parentNode("emphasis", node);
  return run.isBold ? parentNode("strong", node) : node;
}

/** How Notes writes the address of another note, now and formerly. */
const NOTE_ADDRESS =
  /^(?:applenotes:note\/|(?:apple|mobile)?notes:\/\/showNote\?identifier=)([0-9a-f-]{36})/i;

/** A link to another note leads to its block. */
function addressOf(link: string, datastoreId: unknown): string {
  const note = NOTE_ADDRESS.exec(link)?.[1]?.toUpperCase();
  return note && datastoreId !== undefined ? `kestrune://internal/${datastoreId}/block/note-${note}` : link;
}

export function mediaKindFromUti(uti: string | null | undefined): MediaNodeKind {
  if (!uti) return "image";
  const type = uti.toLowerCase();
  const known = MEDIA_KINDS.find(([, prefixes]) => prefixes.some((prefix) => type.startsWith(prefix)));
  return known?.[0] ?? "file";
}

const describe = (text: string) => ({
  contentLength: text.length,
  contentPreview: text.slice(0, PREVIEW_CHARACTERS),
});
