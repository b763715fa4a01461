/*
 * Lays out the report on a Claude import. It has no state or logic of its own: it hands
 * SourceReport paths into the evaluation, such as "thinking.cutOffCount", each paired with its
 * label.
 */
import { SourceReport } from "./source-report.tsx";

/** An export of Claude. */
export default function ClaudeEvalWidgets() {
  // The paths are plain strings, so one that is renamed in the evaluation has to be renamed here
  // as well.
  return (
    <SourceReport
      total="totalConversations"
      arrived="blocksByEntityType.Conversation"
      span={["temporal.earliestCreated", "temporal.latestUpdated"]}
      growth={["Conversations", "temporal.conversationsByMonth"]}
      facts={[
        ["Messages", "totalMessages"],
        ["Attachments", "attachments.totalAttachmentCount"],
        ["Projects", "projects.totalProjects"],
        ["Documents in projects", "projects.totalDocuments"],
        ["Conversations with thoughts", "thinking.conversationsWithThinking"],
        ["Voice notes", "dataQuality.voiceNoteCount"],
        ["Failed tool calls", "dataQuality.toolErrorCount"],
        ["Empty conversations", "dataQuality.emptyConversationCount"],
        ["Broken-off thoughts", "thinking.cutOffCount"],
      ]}
      rankings={[
        ["Tools", "toolUsage.toolCounts"],
        ["Attachments by type", "attachments.attachmentsByType"],
      ]}
    />
  );
}
