/*
 * Describes a Telegram import to SourceReport, with chats as the entries that are compared with
 * the Conversation blocks.
 */
import { SourceReport } from "./source-report.tsx";

/** An export of Telegram. */
export default function TelegramEvalWidgets() {
  // Span and growth are about messages, though the total counts chats: 2 chats with 500 messages
  // are 2 entries. Only the key `custom_emoji` gets a name of its own; other reactions are shown
  // by their key.
  return (
    <SourceReport
      total="totalChats"
      arrived="blocksByEntityType.Conversation"
      span={["temporal.earliestMessage", "temporal.latestMessage"]}
      growth={["Messages", "temporal.messagesByMonth"]}
      facts={[
        ["Messages", "totalMessages"],
        ["Contacts", "totalContacts"],
        ["Messages with media", "media.messagesWithMedia"],
        ["Replies", "interactions.replyCount"],
        ["Forwarded messages", "interactions.forwardCount"],
        ["Calls", "serviceMessages.phoneCallCount"],
        ["Empty chats", "dataQuality.emptyChatCount"],
        ["Messages without a date", "dataQuality.missingDateCount"],
        ["Messages without a sender", "dataQuality.missingSenderCount"],
      ]}
      rankings={[
        ["Who wrote most", "authorship.bySenderName"],
        ["Reactions", "interactions.reactionsByEmoji", { names: { custom_emoji: "Custom emoji" } }],
      ]}
    />
  );
}
