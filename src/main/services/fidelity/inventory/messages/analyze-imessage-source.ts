import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import type Database from "better-sqlite3";
import { streamingFileHash } from "../../../../features/import-v2/shared/streaming-file-hash.ts";
import { buildInventory, NO_RESOURCES } from "../build-inventory.ts";
import { sumCounts } from "../count-elements.ts";
import { refuseAboveLimit } from "../eager-limit.ts";
import type { SourceInventory, SourceRecord } from "../source-inventory.ts";
import { splitMimeTypes } from "../split-mime-types.ts";
import { type FormatDetection, stampVersion } from "../version-stamp.ts";
import { readArchivedDatabase } from "./read-archived-database.ts";
import { readArchivedText } from "./read-archived-text.ts";
import { spanOf } from "./span-of.ts";

interface ChatRow {
  readonly id: number;
  readonly chat_identifier: string | null;
  readonly display_name: string | null;
  readonly service_name: string | null;
}

interface MessageRow {
  readonly id: number;
  readonly subject: string | null;
  readonly text: string | null;
  readonly attributedBody: Buffer | null;
  readonly date: number | null;
}

type MimeTypeRow = readonly [mimeType: string | null, count: number];

const DATABASE_NAMES = ["chat.db", "sms.db"];
const SECONDS_FROM_1970_TO_2001 = 978_307_200;
/** Databases from before 2017 count seconds. This many nanoseconds pass within the first minutes of 2001. */
const FIRST_NANOSECONDS = 1e11;

/** Reads a database of Messages, of a Mac or of a phone. */
export async function analyzeIMessageSource(
  sourcePath: string,
  versionInput: unknown,
): Promise<SourceInventory> {
  const path = findDatabase(sourcePath);
  const { read, format } = readArchivedDatabase(path, (database) => ({
    read: readChats(database),
    format: detectFormat(database),
  }));
  const { sha256: fileHash } = await streamingFileHash(path);
  const records = read.map(({ record }) => record);
  const byMimeType = sumCounts<string>(read.map(({ attachments }) => attachments));
  return buildInventory({
    pluginId: "imessage",
    filePath: sourcePath,
    fileSize: statSync(path).size,
    fileHash,
    records,
    elementPatterns: {},
    resources: {
      ...NO_RESOURCES,
      total: records.reduce((sum, { resourceCount }) => sum + resourceCount, 0),
      byMimeType,
    },
    versionStamp: stampVersion(versionInput, format),
    componentInventory: { entries: records.length, ...splitMimeTypes(byMimeType), links: 0 },
  });
}

function findDatabase(sourcePath: string): string {
  if (!statSync(sourcePath).isDirectory()) return sourcePath;
  const paths = DATABASE_NAMES.map((name) => join(sourcePath, name));
  return paths.find((path) => existsSync(path)) ?? paths[0]!;
}

/** The columns tell how old a database is. */
function detectFormat(database: Database.Database): FormatDetection {
  const family = "imessage";
  if (hasColumn(database, "message", "date_edited")) return { family, version: "2022", confidence: 90 };
  return hasColumn(database, "message", "associated_message_type")
    ? { family, version: "2016", confidence: 90 }
    : { family, version: "2011", confidence: 80 };
}

function readChats(database: Database.Database) {
  // Older databases lack some columns.
  const columnOf = (table: string, column: string) =>
    hasColumn(database, table, column) ? `${table}.${column}` : "NULL";
  const chats = database.prepare<[], ChatRow>(
    "SELECT ROWID AS id, chat_identifier, display_name, service_name FROM chat",
  );
  const messagesOf = database.prepare<[number], MessageRow>(`
    SELECT message.ROWID AS id, ${columnOf("message", "subject")} AS subject, text,
      ${columnOf("message", "attributedBody")} AS attributedBody, date
    FROM chat_message_join JOIN message ON message.ROWID = message_id
    WHERE chat_id = ? AND IFNULL(${columnOf("message", "associated_message_type")}, 0) = 0
      AND IFNULL(${columnOf("message", "item_type")}, 0) = 0`);
  const attachmentsOf = database
    .prepare<[number], MimeTypeRow>(`
      SELECT mime_type, COUNT(*) FROM chat_message_join
      JOIN message_attachment_join USING (message_id) JOIN attachment ON attachment.ROWID = attachment_id
      WHERE chat_id = ? AND IFNULL(${columnOf("attachment", "hide_attachment")}, 0) = 0 GROUP BY mime_type`)
    .raw();
  // A message may stand in several chats. The first one has it.
  const known = new Set<number>();
  let textChars = 0;
  return chats.all().flatMap((chat) => {
    const texts: string[] = [];
    const times: number[] = [];
    let messageCount = 0;
    for (const message of messagesOf.iterate(chat.id)) {
      if (known.has(message.id)) continue;
      known.add(message.id);
      messageCount += 1;
      const said = readArchivedText(message.attributedBody) || message.text;
      const text = [message.subject, said].filter(Boolean).join("\n");
      if (text) texts.push(text);
      textChars += text.length;
      refuseAboveLimit("text of the messages", textChars);
      times.push(...readTime(message.date));
    }
    if (messageCount === 0) return [];
    const attachments = countAttachments(attachmentsOf.all(chat.id));
    return [{ record: buildIMessageChatRecord(chat, texts, times, attachments), attachments }];
  });
}

/** Previews of links and the like have no type, and are no files of anybody. */
const countAttachments = (rows: readonly MimeTypeRow[]): Readonly<Record<string, number>> =>
  Object.fromEntries(rows.flatMap(([mimeType, count]) => (mimeType ? [[mimeType, count]] : [])));

function buildIMessageChatRecord(
  { id, chat_identifier, display_name, service_name }: ChatRow,
  texts: readonly string[],
  times: readonly number[],
  attachments: Readonly<Record<string, number>>,
): SourceRecord {
  const _rawContent = texts.join("\n");
  return {
    id: String(id),
    title: display_name?.trim() || chat_identifier || `Chat ${id}`,
    contentChars: _rawContent.length,
    timestamps: spanOf(times),
    tags: [],
    resourceCount: Object.values(attachments).reduce((sum, count) => sum + count, 0),
    elements: {},
    attributes: { _rawContent, serviceId: service_name },
  };
}

/** In milliseconds since 1970. */
function readTime(date: number | null): number[] {
  if (!date) return [];
  const seconds = Math.abs(date) < FIRST_NANOSECONDS ? date : date / 1e9;
  return [Math.trunc((seconds + SECONDS_FROM_1970_TO_2001) * 1000)];
}

const hasColumn = (database: Database.Database, table: string, column: string): boolean =>
  database.prepare("SELECT 1 FROM pragma_table_info(?) WHERE name = ?").get(table, column) !== undefined;
