/*
 * Tells SourceReport where the numbers on a message import lie and how to word them. It holds no
 * logic, only dotted paths and phrases.
 */
import { SourceReport } from "./source-report.tsx";

/** The messages of a Mac or an iPhone. */
export default function IMessageEvalWidgets() {
  // Attachments that are not at hand are split by cause, since each needs its own sentence. The
  // wordings continue a number, so the singular and plural forms differ in the verb too: "message
  // is damaged", "messages are damaged". The path given as arrived counts conversations, to go
  // with the total of chats, not of messages.
  return (
    <SourceReport
      total="totalChats"
      arrived="blocksByEntityType.Conversation"
      flaws={[
        [
          "attachments.availabilityDistribution.icloud_offloaded",
          "attachment is only in iCloud",
          "attachments are only in iCloud",
        ],
        [
          "attachments.availabilityDistribution.not_downloaded",
          "attachment had never been downloaded",
          "attachments had never been downloaded",
        ],
        [
          "attachments.availabilityDistribution.transfer_failed",
          "attachment had not come through",
          "attachments had not come through",
        ],
        ["dataQuality.corruptMessageCount", "message is damaged", "messages are damaged"],
      ]}
      span={["temporal.earliestMessage", "temporal.latestMessage"]}
      growth={["Messages", "temporal.messagesByMonth"]}
      facts={[
        ["Sent messages", "authorship.sentCount"],
        ["Received messages", "authorship.receivedCount"],
        ["People", "totalHandles"],
        ["Attachments", "totalAttachments"],
        ["Size of the attachments", "attachments.totalSizeBytes", "bytes"],
        ["Edited messages", "dataQuality.editedMessageCount"],
        ["Empty chats", "dataQuality.emptyChatCount"],
      ]}
      rankings={[
        ["Services", "serviceDistribution.messagesByService"],
        ["Reactions", "imessageFeatures.tapbackTypes"],
      ]}
    />
  );
}
