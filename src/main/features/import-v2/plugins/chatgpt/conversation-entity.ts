/*
 * Maps the head data of a conversation to the entity that describes it. A null title or model
 * becomes undefined, and a missing time the epoch. The turn count comes from the caller, as the
 * messages aren't looked at here.
 */
import { describeConversation } from "../ai-conversations/conversation-vocabulary.ts";
import type { ChatGptConversation } from "./export-records.ts";
import { exportTime } from "./export-time.ts";

export function extractChatGptConversationEntity(conversation: ChatGptConversation, messageCount: number) {
  return describeConversation(
    {
      conversation_id: conversation.id,
      title: conversation.title ?? undefined,
      model: conversation.default_model_slug ?? undefined,
      created_at: exportTime(conversation.create_time).toISOString(),
      updated_at: exportTime(conversation.update_time).toISOString(),
      turn_count: messageCount,
      participants: ["user", "assistant"],
      has_attachments: false,
      platform: "chatgpt",
    },
    "conversation",
  );
}
