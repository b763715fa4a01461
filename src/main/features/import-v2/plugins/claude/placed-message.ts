import type { MessageNames } from "../ai-conversations/message-names.ts";
import type { ClaudeConversation, ClaudeMessage } from "./export-records.ts";
import { exportTime } from "./export-time.ts";

/** A message with what tells its place among the others. */
export interface PlacedMessage {
  readonly message: ClaudeMessage;
  readonly uid: string;
  /** The message that it follows, null for none; left out where that is the one before it. */
  readonly parent?: string | null;
}

/** Its name must be the same whatever else the next export holds. */
export function uidOfConversation({ uuid, created_at, chat_messages: [first] }: ClaudeConversation): string {
  return uuid || `unknown_root_${first?.uuid || created_at || 0}`;
}

/** Tells the names which messages occur, on the first of the two readings. */
export async function* noteMessages(
  conversations: AsyncIterable<ClaudeConversation>,
  names: MessageNames,
): AsyncGenerator<ClaudeConversation> {
  for await (const conversation of conversations) {
    const ids = conversation.chat_messages.flatMap(({ uuid }) => uuid || []);
    names.note(uidOfConversation(conversation), exportTime(conversation.created_at).getTime(), ids);
    yield conversation;
  }
}

/** Where a question was edited or an answer given anew, a message doesn't follow the one before it. */
export function placeMessages(
  { chat_messages }: ClaudeConversation,
  conversationUid: string,
  names: MessageNames,
): PlacedMessage[] {
  const known = new Set(chat_messages.map(({ uuid }) => uuid));
  const uids = new Set<string>();
  // What begins a conversation follows a message that doesn't exist.
  const beginning = chat_messages[0]?.parent_message_uuid;
  return chat_messages.map((message, index) => {
    const name = message.uuid && names.nameOf(message.uuid, conversationUid);
    const uid = name && !uids.has(name) ? name : `${name || `unknown_${conversationUid}`}_${index}`;
    uids.add(uid);
    const told = message.parent_message_uuid;
    if (!told || (told !== beginning && !known.has(told))) return { message, uid };
    const parent = known.has(told) ? told : null;
    const isNext = parent === (chat_messages[index - 1]?.uuid ?? null);
    return isNext ? { message, uid } : { message, uid, parent };
  });
}
