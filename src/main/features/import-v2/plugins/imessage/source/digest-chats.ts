import { createHash } from "node:crypto";
import type { ContactLookup } from "../../../shared/address-book/contact-lookup.ts";
import type { IMessageAttachmentMetadata } from "../attachments/attachment-records.ts";
import type { ReactionIndex } from "../blocks/reaction-index.ts";
import type { ChatRow } from "../messages-rows.ts";
import type { MessagesDatabase } from "./messages-database.ts";

/** To be raised when the same rows are to make other blocks: else chats that have not changed keep the old ones. */
const BLOCKS_VERSION = 2;

/** All that may still change in a message, once it stands in the database. Texts and archives then change their length. */
const CHANGING = [
  "message.ROWID",
  "handle_id",
  "date_read",
  "date_delivered",
  "date_edited",
  "is_delivered",
  "is_read",
  "is_sent",
  "is_played",
  "cache_has_attachments",
  "octet_length(text)",
  "length(attributedBody)",
  "length(payload_data)",
  "length(message_summary_info)",
  "length(service)",
];

interface ShownWith {
  readonly attachmentsByMessageGuid: ReadonlyMap<string, readonly IMessageAttachmentMetadata[]>;
  readonly contactLookup?: ContactLookup;
  readonly reactionIndex: ReactionIndex;
}

/**
 * Short texts by which it can be told whether the messages of a chat would make the same blocks again, by the chat's row.
 * The database adds them up in a fraction of the time that reading them takes.
 */
export function digestChats(
  database: MessagesDatabase,
  { attachmentsByMessageGuid, contactLookup, reactionIndex }: ShownWith,
): Map<number, string> {
  const names = [...(contactLookup ?? [])].map(([key, [first]]) => [key, first?.fullName || first?.nickname]);
  const common = JSON.stringify([BLOCKS_VERSION, names]);
  const shownIn = new Map<number, unknown[]>();
  const add = (chatId: number, shown: unknown) => {
    const others = shownIn.get(chatId);
    if (others) others.push(shown);
    else shownIn.set(chatId, [shown]);
  };
  for (const { chat_id, guid } of database.listMessagesWithAttachments()) {
    const shown = attachmentsByMessageGuid
      .get(guid)
      ?.map((each) => [each.attachmentGuid, each.availability, each.sha256, each.originalName]);
    add(chat_id, shown);
  }
  // Who has several addresses writes into several chats, and may react in one to what stands in another.
  for (const [guid, reactions] of reactionIndex) {
    for (const chatId of database.listChatsOf(guid)) add(chatId, reactions);
  }
  const sums = database.sumUpChats(CHANGING);
  const digest = ({ chat_ROWID, style, group_id, room_name }: ChatRow) =>
    createHash("sha256")
      .update(common)
      .update(JSON.stringify([style, group_id, room_name, sums.get(chat_ROWID), shownIn.get(chat_ROWID)]))
      .digest("base64url");
  return new Map(database.chats.map((chat) => [chat.chat_ROWID, digest(chat)]));
}
