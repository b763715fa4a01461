import type Database from "better-sqlite3";
import { BLOCK_MARKER } from "../../../../shared/reading/annotated-text.ts";
import { isMarkup } from "../../../../shared/reading/is-markup.ts";
import { readText } from "../../../../shared/reading/read-text.ts";
import { shortenAddresses } from "../../../../shared/reading/shorten-addresses.ts";
import { nameSentFiles } from "../../../../shared/reading/text/name-sent-files.ts";
import { bookmarkedAddressOf } from "../../../../shared/reading/title-of.ts";
import { unreadLinesOf } from "../../../../shared/reading/unread-parts.ts";
import { DETAIL_TYPES, writeDetail } from "../../../../shared/reading/write-detail.ts";
import { writeText } from "../../../../shared/reading/write-text.ts";
import { parseRecord } from "../../../../shared/values.ts";
import { findFilesOfMessages } from "./files-of-messages.ts";

interface StoredBlock {
  readonly _id: number;
  readonly content: string | null;
}

interface ReadingForm {
  /** Of a longer text, only the beginning is read. It may have more, so that whoever shows it cuts it. */
  readonly mostCharacters?: number;
  /** The text is a name, or stands in a row of a list. */
  readonly isLine?: boolean;
  /** Whether the reader may know what was sent with a message of which only the texts in it are read. */
  readonly isMessageOpen?: (messageId: number) => boolean;
}

/** Columns of `block` that tell together what one reads of it. */
export const READ_COLUMNS = [
  "content",
  "searched_text",
  "annotations_text",
  "annotations_blocks",
  "annotations_marks",
  "metadata",
] as const;

/** What one reads of a block beside its content, or otherwise. */
const SIGNS: Readonly<Record<string, readonly string[]>> = {
  annotations_marks: ["delete", "strikethrough", "superscript", "link"],
  annotations_blocks: ["callout", "blockquote", "checkbox", "media", "artifact"],
  metadata: [
    "rawContent",
    "markerType",
    "listMarker",
    "label",
    "highlight",
    "table-row",
    "Bookmark",
    "unreadParts",
    ...DETAIL_TYPES,
  ],
};

const ANY_LENGTH = 2 ** 31 - 1;
/** Markers, and what is left out, take some room, too. */
const ROOM_OF_TEXT = 4;
/** Long addresses at the beginning aren't all that is read. */
const ROOM_OF_ADDRESSES = 4000;
/** Each piece of formatting is a record. */
const ROOM_OF_RECORDS = 100;
const RECORD_BEGINS = '},{"id":"a';

/** Stands in the metadata of such a block. */
export const TABLE_ROW = '"blockType":"table-row"';
const CELLS = `
  SELECT cell._id, cell.container, cell.content
  FROM json_each(?) AS wanted CROSS JOIN block AS cell ON cell.container = wanted.value
  ORDER BY cell.container, cell.sequence, cell._id`;

/** For SQL: whether people may read more of a row of `block` than its content. */
export const saysMore = (row: string): string =>
  [
    `${row}.searched_text IS NOT NULL`,
    `${row}.content GLOB '<command-*'`,
    ...Object.entries(SIGNS).flatMap(([column, signs]) =>
      signs.map((sign) => `instr(${row}.${column}, '"${sign}"')`),
    ),
  ].join(" OR ");

const ROOMS: Readonly<Record<string, string>> = {
  content: ":text",
  searched_text: ":text",
  annotations_text: ":text",
  annotations_blocks: ":records",
  annotations_marks: ":records",
};
const SELECT_TOLD = `
  SELECT block._id, ${READ_COLUMNS.map((column) => {
    const room = ROOMS[column];
    return room
      ? `iif(octet_length(${column}) <= ${room}, ${column}, substr(${column}, 1, ${room}))`
      : column;
  }).join(", ")}
  FROM json_each(:ids) AS wanted CROSS JOIN block ON block._id = wanted.value WHERE ${saysMore("block")}
    OR (octet_length(block.content) > :most AND instr(block.content, '://'))`;
/** A line has no signs of Markdown either. Without any, one marker is all that an annotated text has more. */
const SELECT_LINES = `${SELECT_TOLD} OR (unicode(annotations_text) = ${BLOCK_MARKER.charCodeAt(0)}
  AND octet_length(annotations_text) <> octet_length(content) + ${Buffer.byteLength(BLOCK_MARKER)})`;

/**
 * Blocks with their texts as people read them: whoever hands texts of a vault to a reader gets them here. Searches and
 * comparisons have `searchedText`.
 */
export function withReadableContent<Block extends StoredBlock>(
  vault: Database.Database,
  blocks: readonly Block[],
  { mostCharacters = ANY_LENGTH, isLine = false, isMessageOpen }: ReadingForm = {},
): Block[] {
  if (blocks.length === 0) return [];
  const select = vault.prepare<unknown[], [number, ...unknown[]]>(isLine ? SELECT_LINES : SELECT_TOLD).raw();
  const ids = blocks.map(({ _id }) => _id);
  const rows = select.all({
    ids: JSON.stringify(ids),
    most: Math.min(ANY_LENGTH, mostCharacters),
    text: Math.min(ANY_LENGTH, mostCharacters * ROOM_OF_TEXT + ROOM_OF_ADDRESSES),
    records: Math.min(ANY_LENGTH, mostCharacters * ROOM_OF_RECORDS),
  });
  const texts = new Map(rows.map(([id, ...values]) => [id, readRow(values, isLine)]));
  const tableRows = rows.filter((values) => String(values.at(-1)).includes(TABLE_ROW)).map(([id]) => id);
  for (const [id, text] of readTableRows(vault, tableRows)) texts.set(id, text);
  const files = isMessageOpen && findFilesOfMessages(vault, ids, isMessageOpen);
  return blocks.map((block) => {
    const sent = files?.get(block._id);
    const text = texts.get(block._id) ?? (sent && block.content);
    if (typeof text !== "string") return block;
    return { ...block, content: limit([text, ...(sent ?? [])].join("\n"), mostCharacters) };
  });
}

/**
 * Where nothing but long addresses is in the way, all of the text comes: whoever has no room for it is to see that something
 * is missing.
 */
function limit(text: string, mostCharacters: number): string {
  if (text.length <= mostCharacters) return text;
  const short = shortenAddresses(text);
  return short.length <= mostCharacters ? text : short.slice(0, mostCharacters);
}

/** What is crossed out in a row of a Word document, only its cells know. */
function readTableRows(vault: Database.Database, ids: readonly number[]): Map<number, string> {
  if (ids.length === 0) return new Map();
  const select = vault.prepare<unknown[], { _id: number; container: number; content: string }>(CELLS);
  const cells = Map.groupBy(
    withReadableContent(vault, select.all(JSON.stringify(ids))),
    ({ container }) => container,
  );
  return new Map(
    Array.from(cells, ([id, row]) => [id, row.map(({ content }) => content).join("\t")] as const),
  );
}

/** What one reads of a block, by the values of its `READ_COLUMNS`. */
export function readRow(values: readonly unknown[], isLine = false): string | null {
  const [content, searched, text, blocks, marks, metadata] = values.map((value) =>
    typeof value === "string" ? value : null,
  );
  // SQLite also keeps bytes in a column for texts.
  if (typeof content !== "string") return null;
  const detail = writeDetail(content, metadata);
  if (detail !== undefined) return detail;
  const fields = parseRecord(metadata) ?? {};
  // The properties of a note are found by their values, but read as they stand.
  const isFoundAsRead = !text && fields.blockType !== "frontmatter";
  const read = readText({
    content: (isFoundAsRead && searched) || content,
    annotations_text: text,
    annotations_blocks: endList(blocks),
    annotations_marks: endList(marks),
    metadata: fields,
  });
  // The rows of a table are annotated in the table alone.
  const written = writeText(read, { isLine }) || (isMarkup(content, fields) ? "" : (searched ?? content));
  const beside = isLine
    ? []
    : [bookmarkedAddressOf(fields), ...nameSentFiles(read, fields), ...unreadLinesOf(fields)];
  return [written, ...beside.filter((text) => !written.includes(text))].filter(Boolean).join("\n");
}

/** Of a list that was cut, the last record isn't whole. */
function endList(json: string | null | undefined): string | null {
  if (!json || json.endsWith("]")) return json ?? null;
  return `${json.slice(0, json.lastIndexOf(RECORD_BEGINS))}}]`;
}
