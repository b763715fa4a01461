import { readCalendarEvent, readInvitation } from "../../../../../shared/calendar/calendar-event.ts";
import { unreadLinesOf } from "../../../../../shared/reading/unread-parts.ts";
import { writeDetail } from "../../../../../shared/reading/write-detail.ts";
import { isRecord, type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import { describeEvent } from "../../../libs/describe-event.ts";
import type { DocumentRow } from "../working-database/rows.ts";
import { textOf } from "./exported-tree.ts";
import { timeOf } from "./time-of.ts";

const DETAILED =
  /"entity":\{"type":"(?:Bookmark|Event|Post)"|"appointment":\{|"is_locked":true|"unreadParts":/;
const TOLD_IN_TABLE = /"entity":\{"type":"Event"|"appointment":\{|"unreadParts":/;
const LOCKED = "This was locked when it was imported.";
const WEB_ADDRESS = /^((?:[^:\n]+: )?)(https?:\/\/[^\s<>]+)$/i;
const LINK = /(\[[^[\]]+\]\((?:https?:\/\/|mailto:)[^\s()<>]+\))/i;

/** A piece of a line. With an `address`, it is a link. */
interface LinePiece {
  readonly text: string;
  readonly address?: string;
}

/** The texts and links in a line. It may also be a web address, or name one, such as "Website: https://…". */
export function cutAtLinks(line: string): LinePiece[] {
  const [, name = "", address] = WEB_ADDRESS.exec(line) ?? [];
  if (address) return [{ text: name }, { text: address, address }];
  return line.split(LINK).map((piece, index) => {
    const nameEnd = piece.indexOf("](");
    return index % 2 === 0
      ? { text: piece }
      : { text: piece.slice(1, nameEnd), address: piece.slice(nameEnd + 2, -1) };
  });
}

/**
 * Bookmarks, events, invitations and posts don't say in their texts where they lead to, or when they are, locked notes
 * have no text, and of some entries a part can't be read. That follows below.
 */
export function* writeDetails(
  rows: Iterable<DocumentRow>,
  toText = (lines: readonly string[]) => lines.join("\n"),
): Generator<DocumentRow> {
  for (const row of rows) {
    const text = writeDetail(row.content, row.metadata);
    if (text !== undefined) {
      if (text) yield { ...row, content: toText(text.split("\n")), transformed_content: null };
      continue;
    }
    yield row;
    const lines = row.metadata && DETAILED.test(row.metadata) ? describe(row, row.metadata) : [];
    if (lines.length === 0) continue;
    const place = { depth: row.depth + 1, source_uid: `${row.source_uid}-details`, metadata: null };
    yield { ...row, ...place, content: toText(lines), transformed_content: null };
  }
}

/** The same for a table, in which every block has one row: an appointment says there when it is. */
export function writeWithDetails(row: DocumentRow): string | null {
  const { content, metadata, transformed_content } = row;
  const text = writeDetail(content, metadata);
  if (text !== undefined) return text;
  const lines = metadata && TOLD_IN_TABLE.test(metadata) ? describe(row, metadata) : [];
  return lines.length > 0 ? [textOf(row), ...lines].join("\n") : transformed_content;
}

function describe(row: DocumentRow, metadata: string): string[] {
  const record = parseRecord(metadata) ?? {};
  return [...describeEntity(row, record), ...unreadLinesOf(record)];
}

function describeEntity({ depth, content }: DocumentRow, record: PlainRecord): string[] {
  const { entity, original, processed_data } = record;
  if (isRecord(processed_data) && processed_data.is_locked === true) return [LOCKED];
  if (!isRecord(entity) || !isRecord(entity.properties)) return [];
  const { properties } = entity;
  const event =
    entity.type === "Event" ? readCalendarEvent({ entity, original }) : readInvitation({ entity, original });
  if (event) return describeEvent(event);
  if (entity.type === "Post") {
    const time = timeOf(record);
    return time ? [`Posted: ${time}`] : [];
  }
  if (entity.type !== "Bookmark") return [];
  const { url, tags } = properties;
  return [
    ...(typeof url === "string" && url !== "" && !content.includes(url) ? [url] : []),
    // Those of a document stand at its top.
    ...(depth > 0 && Array.isArray(tags) && tags.length > 0 ? [`Tags: ${tags.join(", ")}`] : []),
  ];
}
