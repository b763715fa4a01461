import type { ClaudeConversation, ClaudeMessage } from "./export-records.ts";

/** A message with what tells its place among the others. */
export interface PlacedMessage {
  readonly message: ClaudeMessage;
  readonly uid: string;
  /** The message that it follows, null for none; left out where that is the one before it. */
  readonly parent?: string | null;
}

/** Where a question was edited or an answer given anew, a message doesn't follow the one before it. */
export function placeMessages(
  { chat_messages }: ClaudeConversation,
  conversationUid: string,
): PlacedMessage[] {
  const known = new Set(chat_messages.map(({ uuid }) => uuid));
  // What begins a conversation follows a message that doesn't exist.
  const beginning = chat_messages[0]?.parent_message_uuid;
  return chat_messages.map((message, index) => {
    const uid = message.uuid || `unknown_${conversationUid}_${index}`;
    const told = message.parent_message_uuid;
    if (!told || (told !== beginning && !known.has(told))) return { message, uid };
    const parent = known.has(told) ? told : null;
    const isNext = parent === (chat_messages[index - 1]?.uuid ?? null);
    return isNext ? { message, uid } : { message, uid, parent };
  });
}
