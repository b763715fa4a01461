import Database from "better-sqlite3";
import { hasErrorCode } from "../../../../../libs/has-error-code.ts";
import { isReactionRow, type ReactionRow } from "../blocks/reaction-index.ts";
import { isGroupChat } from "../entities/message-entities.ts";
import {
  type AttachmentRow,
  type ChatMessage,
  type ChatRow,
  type HandleRow,
  MESSAGE_COLUMNS,
  type MessageRow,
} from "../messages-rows.ts";
import { parseSingleTableSelect, SQL_QUERIES, UNTYPED_ATTACHMENTS } from "./messages-queries.ts";

/** A chat, or the next message of the chat before it. */
export type ChatRecord =
  | { readonly kind: "chat"; readonly chat: ChatRow }
  | { readonly kind: "message"; readonly message: ChatMessage };

/** An attachment with the message that it came with, if any. */
export interface JoinedAttachment extends AttachmentRow {
  readonly message_guid: string | null;
}

const OWN_ADDRESS = "self";

/**
 * Reads a copy of a Messages database of any age, to which it adds the columns that came later. Only one page of the
 * messages is in memory at a time.
 */
export class MessagesDatabase {
  readonly #database: Database.Database;
  readonly chats: readonly ChatRow[];
  readonly handles: ReadonlyMap<number, HandleRow>;
  /** The addresses of those who take part, by the chat's row. */
  readonly participants: ReadonlyMap<number, readonly string[]>;
  /** Of messages that stand in several chats, the first one. */
  readonly #firstChats: ReadonlyMap<number, number>;
  #findChats: Database.Statement<[string], number> | undefined;
  #findLastTime: Database.Statement<[number], number> | undefined;
  #findMessage: Database.Statement<[string], MessageRow> | undefined;

  constructor(path: string) {
    this.#database = new Database(path, { fileMustExist: true });
    completeSchema(this.#database);
    this.chats = this.all<ChatRow>(SQL_QUERIES.chat);
    const handles = this.all<HandleRow>(SQL_QUERIES.handle);
    this.handles = new Map(handles.map((handle) => [handle.handle_ROWID, handle]));
    this.participants = this.#readParticipants();
    this.#firstChats = new Map(
      this.all<{ message_id: number; chat_id: number }>(`
        SELECT message_id, chat_id, MIN(link.rowid) FROM chat_message_join AS link JOIN chat ON chat.ROWID = chat_id
        GROUP BY message_id HAVING COUNT(*) > 1`).map(({ message_id, chat_id }) => [message_id, chat_id]),
    );
  }

  close(): void {
    this.#database.close();
  }

  all<Row>(sql: string, ...args: readonly unknown[]): Row[] {
    return this.#database.prepare<unknown[], Row>(sql).all(...args);
  }

  count(table: "message" | "chat_message_join" | "message_attachment_join" | "chat_handle_join"): number {
    return this.#database.prepare<[], number>(`SELECT COUNT(*) FROM ${table}`).pluck().get()!;
  }

  /** How many rows each chat has, reactions included. Messages that were deleted stay in its list. */
  countRowsByChat(): Map<number, number> {
    const rows = this.all<{ chat_id: number; count: number }>(`
      SELECT chat_id, COUNT(*) AS count FROM chat_message_join
      WHERE EXISTS (SELECT 1 FROM message WHERE message.ROWID = message_id) GROUP BY chat_id`);
    return new Map(rows.map(({ chat_id, count }) => [chat_id, count]));
  }

  /** With messages or people that are gone. */
  countJoinsByChat(table: "chat_message_join" | "chat_handle_join"): Map<number, number> {
    const rows = this.all<{ chat_id: number; count: number }>(
      `SELECT chat_id, COUNT(*) AS count FROM ${table} GROUP BY chat_id`,
    );
    return new Map(rows.map(({ chat_id, count }) => [chat_id, count]));
  }

  /** In the order in which they were first heard of. */
  countMessagesByHandle(): { readonly handle_id: number; readonly count: number }[] {
    return this.all(`
      SELECT handle_id, COUNT(*) AS count FROM message WHERE handle_id > 0 GROUP BY handle_id ORDER BY MIN(ROWID)`);
  }

  /** The days are counted from 1970 on, in UTC. */
  countMessagesByDay(): { readonly day: number; readonly count: number }[] {
    return this.all(`
      SELECT (iif(date < 100000000000, date, date / 1000000000) + 978307200) / 86400 AS day, COUNT(*) AS count
      FROM message WHERE date > 0 GROUP BY day`);
  }

  /** The first and the last time, as the database has them. */
  findTimeSpan(): readonly [number | null, number | null] {
    const [span] = this.all<{ first: number | null; last: number | null }>(
      "SELECT MIN(date) AS first, MAX(date) AS last FROM message WHERE date > 0",
    );
    return [span!.first, span!.last];
  }

  /** What belongs to nothing. */
  countUnlinked() {
    return this.all<
      Record<"orphanMessageCount" | "emptyChatCount" | "orphanAttachmentCount" | "unusedHandleCount", number>
    >(`
      SELECT
        (SELECT COUNT(*) FROM message WHERE ROWID NOT IN (SELECT message_id FROM chat_message_join))
          AS orphanMessageCount,
        (SELECT COUNT(*) FROM chat WHERE ROWID NOT IN (SELECT chat_id FROM chat_message_join)) AS emptyChatCount,
        (SELECT COUNT(*) FROM attachment
         WHERE mime_type NOT NULL AND ROWID NOT IN (SELECT attachment_id FROM message_attachment_join))
          AS orphanAttachmentCount,
        (SELECT COUNT(*) FROM handle
         WHERE ROWID NOT IN (SELECT handle_id FROM chat_handle_join) AND ROWID NOT IN (SELECT handle_id FROM message WHERE handle_id > 0))
          AS unusedHandleCount`)[0]!;
  }

  /** Whether a chat has a message of this GUID that is no reaction itself. */
  hasMessage(guid: string): boolean {
    this.#findMessage ??= this.#database.prepare(`
      SELECT associated_message_guid, associated_message_type FROM message
      WHERE guid = ? AND EXISTS (
        SELECT 1 FROM chat_message_join JOIN chat ON chat.ROWID = chat_id WHERE message_id = message.ROWID
      )`);
    const row = this.#findMessage.get(guid);
    return row !== undefined && !isReactionRow(row);
  }

  /** The rows of the chats in which a message stands. */
  listChatsOf(messageGuid: string): number[] {
    this.#findChats ??= this.#database
      .prepare<[string], number>(
        "SELECT chat_id FROM chat_message_join JOIN message ON message.ROWID = message_id WHERE guid = ?",
      )
      .pluck();
    return this.#findChats.all(messageGuid);
  }

  /** When the newest message of a chat was written, as the database has it. */
  findLastTime(chatId: number): number | null {
    this.#findLastTime ??= this.#database
      .prepare<[number], number>(`
        SELECT MAX(COALESCE(NULLIF(message_date, 0), (SELECT date FROM message WHERE ROWID = message_id)))
        FROM chat_message_join WHERE chat_id = ?`)
      .pluck();
    return this.#findLastTime.get(chatId) ?? null;
  }

  /** The rows that say something about another message, with the chat that they stand in. */
  listReactions(): (ReactionRow & { readonly chat_id: number | null })[] {
    return this.all(`
      SELECT associated_message_guid, associated_message_type, associated_message_emoji, is_from_me, date,
        handle_id, chat_id
      FROM message LEFT JOIN chat_message_join ON message_id = message.ROWID
      WHERE associated_message_type <> 0 AND associated_message_guid IS NOT NULL GROUP BY message.ROWID`);
  }

  /** The sum of each expression over the messages of a chat, by its row. */
  sumUpChats(expressions: readonly string[]): Map<number, readonly number[]> {
    const rows = this.#database
      .prepare<[], number[]>(`
        SELECT chat_id, COUNT(*), ${expressions.map((each) => `TOTAL(${each})`).join(", ")}
        FROM chat_message_join JOIN message ON message.ROWID = message_id GROUP BY chat_id`)
      .raw()
      .all();
    return new Map(rows.map(([chatId, ...sums]) => [chatId!, sums]));
  }

  listMessagesWithAttachments(): { readonly chat_id: number; readonly guid: string }[] {
    return this.all(`
      SELECT DISTINCT chat_id, guid FROM message_attachment_join
      JOIN chat_message_join USING (message_id) JOIN message ON message.ROWID = message_id
      ORDER BY message_id`);
  }

  listAttachments(): JoinedAttachment[] {
    const rows = [SQL_QUERIES.attachment, UNTYPED_ATTACHMENTS]
      .flatMap((query) => this.all<AttachmentRow>(query))
      .sort((one, other) => one.attachment_ROWID - other.attachment_ROWID);
    const links = this.all<{ attachment_id: number; guid: string | null }>(`
      SELECT attachment_id, guid FROM message_attachment_join JOIN message ON message.ROWID = message_id
      ORDER BY message_attachment_join.rowid DESC`);
    const messages = new Map(links.map(({ attachment_id, guid }) => [attachment_id, guid]));
    return rows.map((row) => ({ ...row, message_guid: messages.get(row.attachment_ROWID) ?? null }));
  }

  /** Of messages that belong to a chat. Those of deleted chats remain in the database for a while. */
  findAttachmentsOfChats(): ReadonlySet<number> {
    const rows = this.all<{ attachment_id: number }>(
      "SELECT attachment_id FROM message_attachment_join JOIN chat_message_join USING (message_id)",
    );
    return new Set(rows.map(({ attachment_id }) => attachment_id));
  }

  /** The chats, each followed by its messages, in pages of about so many. */
  *iterateRecords(
    pageSize: number,
    isRead: (chat: ChatRow) => boolean = () => true,
  ): Generator<ChatRecord[]> {
    const select = this.#database.prepare<[number, number, number], MessageRow>(`
      SELECT message.ROWID AS message_ROWID, ${MESSAGE_COLUMNS.join(", ")}
      FROM chat_message_join JOIN message ON message.ROWID = message_id
      WHERE chat_id = ? AND message_id > ? ORDER BY message_id LIMIT ?`);
    let page: ChatRecord[] = [];
    for (const chat of this.chats) {
      page.push({ kind: "chat", chat });
      let last = 0;
      let isWhole = !isRead(chat);
      while (!isWhole) {
        if (page.length >= pageSize) {
          yield page;
          page = [];
        }
        const room = pageSize - page.length;
        const rows = select.all(chat.chat_ROWID, last, room);
        for (const row of rows) {
          const firstChat = this.#firstChats.get(row.message_ROWID) ?? chat.chat_ROWID;
          if (firstChat === chat.chat_ROWID)
            page.push({ kind: "message", message: this.#placeIn(chat, row) });
        }
        last = rows.at(-1)?.message_ROWID ?? 0;
        isWhole = rows.length < room;
      }
    }
    if (page.length > 0) yield page;
  }

  // Millions of rows pass here: a copy of each would take longer than reading it.
  #placeIn(chat: ChatRow, row: MessageRow): ChatMessage {
    return Object.assign(row as unknown as ChatMessage, {
      handle_id: this.#addressOf(row.handle_id),
      chat_guid: chat.guid,
      isGroupChat: isGroupChat(chat),
    });
  }

  #addressOf(handleId: number | null): string {
    return (handleId !== null && this.handles.get(handleId)?.id) || OWN_ADDRESS;
  }

  #readParticipants(): Map<number, string[]> {
    const participants = new Map<number, string[]>();
    for (const { chat_id, handle_id } of this.all<{ chat_id: number; handle_id: number }>(
      SQL_QUERIES.chatHandleJoin,
    )) {
      const address = this.handles.get(handle_id)?.id;
      if (address === undefined) continue;
      const known = participants.get(chat_id);
      if (known) known.push(address);
      else participants.set(chat_id, [address]);
    }
    return participants;
  }
}

/** Whether the file is a database in which Messages keeps what was written. */
export function holdsMessages(path: string): boolean {
  const database = new Database(path, { fileMustExist: true });
  try {
    // Other messengers have tables for chats and messages, too.
    const tables = "'chat', 'message', 'chat_message_join'";
    return database.prepare(`SELECT 1 FROM sqlite_schema WHERE name IN (${tables})`).all().length === 3;
  } catch (error) {
    if (hasErrorCode(error, "SQLITE_NOTADB")) return false;
    throw error;
  } finally {
    database.close();
  }
}

/** Only reports ask for these. */
const RARE_COLUMNS = ["is_pending_satellite_send", "sent_or_received_off_grid", "is_time_sensitive"];

function completeSchema(database: Database.Database): void {
  const findColumns = database.prepare<[string], string>("SELECT name FROM pragma_table_info(?)").pluck();
  const needed = Object.values(SQL_QUERIES).map(parseSingleTableSelect);
  for (const { table, columns } of [...needed, { table: "message", columns: RARE_COLUMNS }]) {
    const present = new Set(findColumns.all(table));
    if (present.size === 0) database.exec(`CREATE TABLE ${table} (${columns.join(", ")})`);
    else {
      for (const column of columns) {
        if (!present.has(column)) database.exec(`ALTER TABLE ${table} ADD COLUMN ${column}`);
      }
    }
  }
}
