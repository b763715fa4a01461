import {
  type CalendarEvent,
  isToldByEvent,
  readCalendarEvent,
  readInvitation,
} from "../../../../../shared/calendar/calendar-event.ts";
import {
  type ContactLine,
  isContactLine,
  readContactLine,
} from "../../../../../shared/contacts/contact-line.ts";
import type { TreeRow } from "../../../../../shared/data-grid/document-page.ts";
import {
  type AnnotatedText,
  attributesOf,
  BLOCK_MARKER,
  putInto,
} from "../../../../../shared/reading/annotated-text.ts";
import { foldersOf } from "../../../../../shared/reading/folders-of.ts";
import { isMarkup } from "../../../../../shared/reading/is-markup.ts";
import { type Mail, readMail } from "../../../../../shared/reading/mail.ts";
import { readText } from "../../../../../shared/reading/read-text.ts";
import { readSpeaker, SOMEBODY, type Speaker } from "../../../../../shared/reading/speaker.ts";
import { editText } from "../../../../../shared/reading/text/edit-text.ts";
import { linkNotes } from "../../../../../shared/reading/text/link-notes.ts";
import { withoutFilesBelow } from "../../../../../shared/reading/text/name-sent-files.ts";
import { nameMailboxPart } from "../../../../../shared/reading/title-of.ts";
import { toLocalDay } from "../../../../../shared/reading/to-local-day.ts";
import { unreadLinesOf } from "../../../../../shared/reading/unread-parts.ts";
import { recordOf, textOf } from "../../../../../shared/values.ts";
import { isAttachment } from "../../content/content-tree.ts";
import type { FileInPlaceProps } from "../../content/media/file-in-place.tsx";
import { isCalendar } from "../calendar/is-calendar.ts";
import { type Contact, readContact } from "../contacts/contact.ts";
import { sayWhatHappened } from "../messages/say-what-happened.ts";
import { type NoteFacts, readNoteFacts } from "../notes/note-facts.ts";
import type { CitedWork } from "./cited-work.tsx";
import { leadWithin } from "./lead-within.ts";
import { showProperties } from "./note-properties.ts";
import { readWebSources, type WebSources } from "./web-sources.ts";

/** What of a stored block its reader needs. */
export interface DocumentRow {
  readonly id: number;
  /** The name that it has in its source. */
  readonly uid: string;
  readonly datastoreId: number;
  /** 0 for the block that the document begins with. */
  readonly depth: number;
  /** From the beginning of the document down to the block itself. */
  readonly line: readonly number[];
  /** Orders the blocks of the document as they are read. */
  readonly key: string;
  readonly content: AnnotatedText;
  readonly hasText: boolean;
  /** Files that belong to it but stand nowhere in its text. */
  readonly attachments: readonly Fields[];
  /** It stands for a file that the import has left in its place. */
  readonly fileInPlace: Omit<FileInPlaceProps, "blockId"> | null;
  /** Of a document that has pages: the one on which it begins. */
  readonly page: number | null;
  /** The web pages on which it rests. */
  readonly sources: WebSources;
  /** The text as its source wrote it, mostly Markdown. */
  readonly source: string;
  /** Milliseconds since the epoch, where the source knows it. */
  readonly time: number | null;
  /** When it was last changed, by which lists are ordered. */
  readonly changedAt: number | null;
  /** What the text is, such as "heading", where its source tells. */
  readonly textType: string;
  /** Of a heading, or of an item in nested lists. */
  readonly level: number;
  /** It stands apart from the text before it. */
  readonly isApart: boolean;
  /** Its text is the name of what lies in it: a folder, a conversation. */
  readonly isContainer: boolean;
  /** It is a line of an outline, which has a dot before it. */
  readonly isInOutline: boolean;
  /** The page of an outline, to which other pages refer by its name. */
  readonly isOutlinePage: boolean;
  readonly speaker: Speaker | null;
  /** When it was said in a recording, such as "1:05". */
  readonly moment: string;
  /** What a reader opens only when it interests him, such as reasoning: its name. */
  readonly aside: string | null;
  /** It tells a reader nothing, and neither does what lies below it. */
  readonly isSilent: boolean;
  /** An assistant ended its answer with it. */
  readonly isAnswered: boolean;
  /** A document of its own, such as a conversation in a folder. */
  readonly isEntry: boolean;
  /** The folders, labels or the notebook in which it lies, as far as it tells that itself. */
  readonly folders: readonly string[];
  /** It lies in another block, such as a folder. */
  readonly isInside: boolean;
  /** It is a note of a program that keeps more beside them than their text. */
  readonly noteFacts: NoteFacts | null;
  /** What below its text tells of parts that can't be read. */
  readonly unreadLines: readonly string[];
  /** Its source doesn't hand out the text. */
  readonly isLocked: boolean;
  /** What its source tells of a turn with an assistant. */
  readonly message: Message | null;
  /** It may be one of a thread. */
  readonly isPost: boolean;
  /** It begins a mail. */
  readonly mail: Mail | null;
  /** The address of the page that it is the bookmark of. */
  readonly bookmark: string | null;
  /** What it is that was read. */
  readonly work: CitedWork | null;
  /** It begins a contact's card. */
  readonly contact: Contact | null;
  /** It is a line of such a card. */
  readonly contactDetail: ContactLine | null;
  /** It is an entry of a calendar. */
  readonly event: CalendarEvent | null;
  /** It begins a mail about this one. */
  readonly invitation: CalendarEvent | null;
  readonly isCalendar: boolean;
  /** It is a chat between people, whose latest messages matter most. */
  readonly isChat: boolean;
}

interface Message {
  readonly id: string;
  /** The message that it follows, null for none. Left out, it follows the one before it. */
  readonly parent?: string | null;
  /** A tool gave it back. */
  readonly isResult: boolean;
}

type Fields = Readonly<Record<string, unknown>>;

/** Stand for what has no text of its own: such as a picture, or what a search found. */
const NO_TEXT = [
  /^<(?:\w+_message|(?:web_search|dalle_generation|code_execution|tool): [^<>\n]*)>$/,
  // A program that draws names its figures.
  /^```\n(?:<Figure size [^<>\n]*>\s*)+```$/,
];

/** What they say frames the conversation. */
const SILENT_ROLES: readonly string[] = ["system", "user-system"];

/** A whole answer that was thought about has the shape of thoughts, too: only this tells them apart. */
const REASONING_TYPES = /thinking$|token_budget$/;

/** By the last words of the shape, or the type that the source gives the message. */
const ASIDES: readonly (readonly [tag: string, name: string])[] = [
  ["thinking", "Thought about it"],
  ["thoughts", "Thought about it"],
  ["reasoning_recap", "Thought about it"],
  ["search-reasoning", "Searched the web"],
  ["web-search", "Searched the web"],
  ["code-request", "Ran code"],
  ["code-execution", "Ran code"],
  ["file-search", "Searched files"],
  ["dalle-request", "Made a picture"],
  ["dalle", "Made a picture"],
  ["canvas", "Edited a document"],
  ["web_search", "Searched the web"],
  ["web_fetch", "Read a web page"],
  ["bash_tool", "Ran code"],
  ["repl", "Ran code"],
  ["artifacts", "Edited a document"],
  ["create_file", "Wrote a file"],
  ["str_replace", "Edited a file"],
  ["project_knowledge_search", "Searched files"],
  ["conversation_search", "Searched earlier conversations"],
  ["user-system", "Your instructions"],
  ["system", "Instructions"],
];

export function toDocumentRow(block: TreeRow): DocumentRow {
  const metadata = parseRecord(block.metadata);
  const entity = recordOf(metadata.entity);
  const properties = recordOf(entity.properties);
  const shape = listOf(metadata.shape).map(String);
  // What happened in a chat, such as that somebody left it, is said by nobody.
  const isTurn = shape[1] === "turn" && metadata.entity !== undefined && entity.type !== "Event";
  const isPost = shape[2] === "post";
  const isInOutline = shape[0] === "outline" && shape[2] === "block";
  const { content, moment } =
    entity.variant === "service"
      ? { content: sayWhatHappened(readContent(block, metadata)), moment: "" }
      : takeSpeakerLine(readContent(block, metadata), metadata);
  const attachments = readAttachments(content, metadata);
  const speaker = readSpeaker(metadata);
  const aside = block.depth > 0 ? readAside(metadata, shape, isTurn, attachments.length > 0) : null;
  const original = recordOf(metadata.original);
  const event = readCalendarEvent(metadata);
  const contactDetail = readContactLine(metadata);
  return {
    id: block._id,
    uid: block.source_uid,
    datastoreId: block.datastore,
    depth: block.depth,
    line: block.sort_path.split("/").map((part) => Number(part.split(":")[1])),
    key: block.sort_path,
    content,
    hasText:
      event !== null ||
      (!NO_TEXT.some((pattern) => pattern.test(block.content)) &&
        !isDefinition(block, metadata) &&
        !isNameOf(attachments[0], block.content) &&
        (withoutMarkers(content.text) !== "" || hasObject(content))),
    attachments,
    fileInPlace: readFileInPlace(entity, recordOf(metadata.processed_data)),
    page: Number(recordOf(metadata.processed_data).sourcePageStart) || null,
    sources: readWebSources(listOf(metadata.component_entities).map(recordOf)),
    source:
      nameMailboxPart(block.source_uid) ??
      (isMarkup(block.content, metadata) || original.character_runs || moment
        ? withoutMarkers(content.text)
        : block.content),
    time: block.ctime ? toLocalDay(block.ctime) : null,
    changedAt: block.mtime ? toLocalDay(block.mtime) : null,
    textType: textOf(metadata.blockType),
    level: Number(metadata.depth) || 0,
    isApart: metadata.gapBefore !== false && !isInOutline,
    isContainer: shape[1] === "container",
    isInOutline,
    isOutlinePage: shape[0] === "outline" && shape[2] === "page",
    speaker: speaker && { ...speaker, name: speaker.name || SOMEBODY },
    moment,
    aside,
    isSilent:
      isSilent(recordOf(metadata.processed_data)) ||
      isToldByEvent(block.content, metadata) ||
      // It stands below the name, or only programs need it.
      (isContactLine(metadata) && (contactDetail?.isAtTop ?? true)),
    isAnswered:
      speaker?.side === "assistant" && aside === null && original.end_turn === true && !isToTool(original),
    isEntry: block.is_entry === 1,
    folders: foldersOf(metadata),
    isInside: block.container !== null,
    noteFacts: readNoteFacts(entity),
    unreadLines: unreadLinesOf(metadata),
    isLocked: recordOf(metadata.processed_data).is_locked === true,
    message: isTurn ? readMessage(original, shape) : null,
    isPost,
    mail: entity.type === "Email" ? readMail(properties) : null,
    bookmark: entity.type === "Bookmark" ? textOf(properties.url) || null : null,
    work: shape[2] === "source" ? readWork(properties) : null,
    contact: readContact(shape, properties, block.content),
    contactDetail,
    event,
    invitation: readInvitation(metadata),
    isCalendar: isCalendar(metadata),
    isChat: entity.subtype === "human-dialogue",
  };
}

const readWork = ({ author, sourceUrl, source_url, notes }: Fields): CitedWork => ({
  author: textOf(author),
  address: textOf(sourceUrl) || textOf(source_url),
  notes: textOf(notes),
});

function readFileInPlace({ type, properties }: Fields, { previewRenderers, promoteTarget }: Fields) {
  const { location, ...file } = recordOf(properties);
  if (type !== "File" || recordOf(location).scheme !== "system") return null;
  const { datasource, confidence } = recordOf(promoteTarget);
  return {
    properties: file,
    isText: listOf(previewRenderers).includes("text"),
    importerId: confidence === "certain" ? textOf(datasource) : undefined,
  };
}

/** It tells where a link of another text leads, and nothing else. */
const isDefinition = ({ content, annotations_text: text }: TreeRow, { blockType }: Fields): boolean =>
  blockType === "paragraph" && !text && /^\[(?!\^)[^\]\n]+\]:\s/.test(content);

/** Such as "Audio: Sync.mp3", which the file says as well. */
const isNameOf = (file: Fields | undefined, text: string): boolean =>
  file !== undefined && text.replace(/^\w+: /, "") === textOf(file.filename);

interface Said {
  readonly content: AnnotatedText;
  /** Empty unless a speaker begins here. */
  readonly moment: string;
}

/** In a recording, the first line of a turn says what stands above it anyway. */
function takeSpeakerLine(content: AnnotatedText, { processed_data }: Fields): Said {
  const speaker = textAt(processed_data, "speaker");
  const moment = textAt(processed_data, "timestamp");
  if (!speaker || !moment) return { content, moment: "" };
  const [, markers = "", line = ""] = /^(\uFFFC*)([^\uFFFC\n]*\n*)/.exec(content.text)!;
  if (toWords(line) !== toWords(`${speaker} ${moment}`)) return { content, moment: "" };
  const start = markers.length;
  return { content: editText(content, [{ start, end: start + line.length, text: "" }]), moment };
}

const toWords = (text: string): string => text.trim().replace(/\s+/g, " ");

/** What the block holds, with what only a drawing of it needs. */
function readContent(block: TreeRow, metadata: Fields): AnnotatedText {
  const read = readText({ ...block, metadata });
  const { properties } = attributesOf(recordOf(read.blocks[0]));
  if (metadata.parsed && Array.isArray(properties)) {
    const table = linkNotes(showProperties(properties), listOf(metadata.component_entities).map(recordOf));
    return { ...read, ...table };
  }
  const original = recordOf(metadata.original);
  // The items of a PDF stand farther in than its text.
  if (original.listMarker) return putInto("bullet_list", {}, read);
  // In Word documents, a link within the text leads to a bookmark.
  return metadata.blockType && !original.wordAst ? leadWithin(read, block._id) : read;
}

const withoutMarkers = (text: string): string => text.replaceAll(BLOCK_MARKER, "").trim();

/** In the order in which they were attached: the annotations may have another one. */
function readAttachments({ blocks }: AnnotatedText, metadata: Fields): readonly Fields[] {
  const attached = blocks
    .filter(isAttachment)
    .map((file) => recordOf(recordOf(file).attributes))
    .filter(({ isPlaced }) => !isPlaced);
  const files = withoutFilesBelow(attached, metadata);
  if (files.length < 2) return files;
  const entities = listOf(metadata.component_entities);
  const order = entities.map((file) => recordOf(recordOf(file).entity_properties).sha256);
  return files.toSorted((one, other) => order.indexOf(one.sha256) - order.indexOf(other.sha256));
}

/** They are drawn without any text between the markers. */
const OBJECT_TYPES: ReadonlySet<unknown> = new Set([
  // The title of a callout stands in its attributes.
  "callout",
  "media",
  "image",
  "horizontal_rule",
  "thinking_block",
  "tool_use",
  "evernote_crypt",
]);

const hasObject = ({ blocks }: AnnotatedText): boolean =>
  blocks.some((block) => OBJECT_TYPES.has(recordOf(block).type) && !isAttachment(block));

/** They write documents. */
const WRITING_TOOLS: readonly unknown[] = ["artifacts", "create_file", "str_replace"];

/** How much room was left, and that a document was saved. */
function isSilent({ blockType, toolName, isError }: Fields): boolean {
  const isSaved =
    blockType === "assistant_tool_result" && WRITING_TOOLS.includes(toolName) && isError !== true;
  return isSaved || blockType === "assistant_token_budget";
}

/** Such as a document that the assistant has a tool write: its answer goes on when the tool is done. */
const isToTool = ({ recipient }: Fields): boolean => textOf(recipient) !== "" && recipient !== "all";

function readMessage({ uuid, id = uuid, parent }: Fields, shape: readonly string[]): Message | null {
  if (typeof id !== "string") return null;
  const isKnown = parent === null || typeof parent === "string";
  return { id, isResult: shape[3] === "tool", ...(isKnown && { parent }) };
}

/** What the assistant and its tools say to each other, reasoning, and the text of attached files. */
function readAside(
  { entity, display_metadata, processed_data, original }: Fields,
  shape: readonly string[],
  isTurn: boolean,
  hasAttachments: boolean,
): string | null {
  if (recordOf(entity).subtype === "attachment") return textAt(processed_data, "fileName") || "Attached file";
  // Documents that an assistant writes are part of its answer. Of files, only those have their names there.
  const isDocument =
    textAt(processed_data, "toolName") === "artifacts" || textAt(processed_data, "fileName") !== "";
  if (!isTurn || (isDocument && textAt(processed_data, "blockType") === "assistant_tool_use")) return null;
  const { shouldDisplay, should_display } = recordOf(display_metadata);
  const role = shape[3] ?? "";
  const isQuiet = shouldDisplay === false || should_display === false;
  const isBackstage = (role === "tool" || SILENT_ROLES.includes(role)) && !hasAttachments;
  const tags = [...shape.slice(3), textAt(processed_data, "message_type")];
  const known = ASIDES.find(([tag]) => tags.includes(tag));
  const isReasoning = REASONING_TYPES.test(textAt(processed_data, "blockType"));
  if (!isQuiet && !isBackstage && !isReasoning) return null;
  if (known) return known[1];
  const tool = textAt(processed_data, "toolName") || textAt(recordOf(original).author, "name");
  return tool ? `Used ${tool}` : role === "user" ? "Not shown in the conversation" : "Used a tool";
}

function parseRecord(text: string | null): Fields {
  try {
    return recordOf(JSON.parse(text ?? "{}"));
  } catch {
    return {};
  }
}

function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

function textAt(value: unknown, member: string): string {
  return textOf(recordOf(value)[member]);
}
