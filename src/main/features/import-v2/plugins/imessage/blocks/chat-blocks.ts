/*
 * Makes the block of a chat from its row and from the counts, digests and addresses in the build
 * context. Its uid is the GUID of the chat, which message blocks name as their container, so the
 * two have to stay alike.
 */
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { extractConversationEntity } from "../entities/message-entities.ts";
import { convertTimestamp } from "../entities/messages-time.ts";
import type { ChatRow } from "../messages-rows.ts";
import { type IMessageBuildContext, nameOfAddress } from "./build-context.ts";
import { createBlock } from "./create-block.ts";

/** Before the messages, whose places are their times. */
const CHAT_SEQUENCE = -1;

export function nameOfChat(chat: ChatRow, context: IMessageBuildContext): string {
  return chat.display_name || participantsOf(chat, context).join(", ") || chat.guid;
}

/**
 * An address without a name stands for itself, so the list keeps its length and order.
 */
const participantsOf = ({ chat_ROWID }: ChatRow, context: IMessageBuildContext): readonly string[] =>
  (context.chatHandleMap.get(chat_ROWID) ?? []).map((address) => nameOfAddress(address, context) ?? address);

/** A chat that was never marked as read has the time of its last message. */
export function buildChatBlock(
  chat: ChatRow,
  lastMessageTime: number | null,
  context: IMessageBuildContext,
): PluginBlockOutput {
  const messageCount = context.chatMessageCounts.get(chat.guid) ?? 0;
  const participants = participantsOf(chat, context);
  // If neither time can be converted, `createBlock` is handed undefined and leaves the choice to
  // `sourceTimeOrEpoch`.
  const time = convertTimestamp(chat.last_read_message_timestamp) ?? convertTimestamp(lastMessageTime);
  const hasAttachments = context.chatHasAttachments.has(chat.chat_ROWID);
  const facts = { messageCount, participants, hasAttachments, time };
  return createBlock(chat.guid, nameOfChat(chat, context), {
    ctime: time,
    mtime: time,
    is_boundary: true,
    is_entry: true,
    sequence: CHAT_SEQUENCE,
    metadata: {
      ...extractConversationEntity(chat, facts),
      original: originalOf(chat),
      processed_data: {
        blockType: "chat",
        datasource: "imessage",
        rowID: chat.chat_ROWID,
        messageCount,
        digest: context.chatDigests.get(chat.chat_ROWID),
      },
      display_metadata: { shouldDisplay: true, blockType: "chat", summary: `${messageCount} messages` },
    },
  });
}

/**
 * Names its columns one by one, so a column added to `ChatRow` gets into the block only once it is
 * listed here too.
 */
function originalOf(chat: ChatRow) {
  const { chat_ROWID, guid, display_name, chat_identifier, room_name, service_name, account_login } = chat;
  const { account_id, style, state, is_archived, is_filtered, last_read_message_timestamp } = chat;
  const { group_id, original_group_id } = chat;
  return {
    chat_ROWID,
    guid,
    display_name,
    chat_identifier,
    room_name,
    service_name,
    account_login,
    account_id,
    style,
    state,
    is_archived,
    is_filtered,
    last_read_message_timestamp,
    group_id,
    original_group_id,
  };
}
