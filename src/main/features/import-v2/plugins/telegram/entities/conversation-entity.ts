/*
 * Describes a chat as a conversation entity from its record and the facts gathered from its
 * messages. The facts must be complete, since times, count and participants are copied here.
 */
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { ChatShapes } from "../../../shared/vocabulary/shapes.ts";
import type { ChatFacts } from "../chat-facts.ts";
import { classifyChatType } from "../chat-types.ts";
import type { TelegramChat } from "../export-records.ts";
import { titleOfChat } from "../title-of-chat.ts";

/** What the export doesn't date has the time of its block: that of the import would change it each time. */
const UNKNOWN_TIME = new Date(0);

export function extractConversationEntity(chat: TelegramChat, facts: ChatFacts) {
  const variant = detectConversationVariant(chat);
  return {
    entity: {
      type: EntityType.Conversation,
      subtype: "human-dialogue",
      variant,
      properties: mapConversationProperties(chat, facts, variant),
    },
    shape: ChatShapes.container.conversation(),
  };
}

/**
 * Both special types must be caught before classifyChatType, which would call them private. A
 * "public_supergroup" passes through to it and becomes "group".
 */
function detectConversationVariant({ type }: TelegramChat): string {
  if (type === "saved_messages") return "notes-to-self";
  return type === "bot_chat" ? "bot" : classifyChatType(type);
}

/**
 * The set of participants keeps the order in which names turned up, so it is sorted to give the
 * same list whatever that order was.
 */
const mapConversationProperties = (chat: TelegramChat, facts: ChatFacts, variant: string) => ({
  conversation_id: String(chat.id),
  title: titleOfChat(chat),
  created_at: (facts.earliest ?? UNKNOWN_TIME).toISOString(),
  updated_at: (facts.latest ?? UNKNOWN_TIME).toISOString(),
  turn_count: facts.messageCount,
  participants: [...facts.participants].sort(),
  has_attachments: false,
  platform: "telegram",
  variant,
});
