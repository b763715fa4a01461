import { SourceReport } from "./source-report.tsx";

/** An export of Telegram. */
export default function TelegramEvalWidgets() {
  return (
    <SourceReport
      total="totalChats"
      arriveAs="Conversation"
      flaws={[
        ["dataQuality.missingDateCount", "message has no date", "messages have no date"],
        ["dataQuality.missingSenderCount", "message has no sender", "messages have no sender"],
      ]}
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
      ]}
      rankings={[
        ["Who wrote most", "authorship.bySenderName"],
        ["Reactions", "interactions.reactionsByEmoji"],
      ]}
    />
  );
}
