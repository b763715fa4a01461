import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { countsOf, firstOf, sumOf, sumWithin } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

/** A transcription is a text, not a file. */
const FILES = sumOf(
  "resources.contentPartRefs.imageAssetPointerCount",
  "resources.contentPartRefs.audioAssetPointerCount",
  "resources.contentPartRefs.realtimeAudioVideoCount",
);

export const CHATGPT_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("chatgpt"),
  summary: "Compares the conversations of an export with those in the vault.",
  sourceInventoryUnavailableCode: "CHATGPT_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The ChatGPT evaluator needs source counts for conversations, messages, roles, resources, tools, and citations.",
  categories: [
    category(
      "conversations",
      "Conversations",
      "conversation records",
      firstOf("totalConversations"),
      "conversations",
    ),
    category("messages", "Messages", "message nodes", firstOf("totalMessages"), "messages"),
    category("roles", "Roles", "authors' roles", sumWithin("roleDistribution.byRole"), "messageRoles"),
    category("resources", "Files", "uploaded and generated files", FILES, "resourceLike"),
    category(
      "toolCalls",
      "Tool Calls",
      "messages of tools",
      sumWithin("toolUsage.toolCounts"),
      "toolCalls",
      "optional",
    ),
    category(
      "citations",
      "Citations",
      "citations of web searches",
      firstOf("searchCitations.webpageCitationCount", "searchCitations.totalCitationEntries"),
      "citations",
      "optional",
    ),
  ],
  caveats: (analysis) =>
    warnOf("CHATGPT_INCOMPLETE_MESSAGES", "ChatGPT source analysis found incomplete messages.", {
      incompleteMessages: countsOf(analysis)("dataQuality.incompleteMessageCount"),
    }),
});
