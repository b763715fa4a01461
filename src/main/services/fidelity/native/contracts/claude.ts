/*
 * Declares how an export of Claude is compared with the vault. Conversations, messages and
 * attachments are required, while tools, citations, thinking, projects and their documents are
 * optional, as many exports have none of them. Attachments take the first of two counts that is
 * there and don't add them up.
 */
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { countsOf, firstOf } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

/**
 * The five rules named here each read a single path, without a fallback. A path that is missing
 * gives null, so an export whose tools weren't counted isn't mistaken for one that used none.
 */
const TOOL_CALLS = firstOf("toolUsage.totalToolUseBlocks");
const TOOL_RESULTS = firstOf("toolUsage.totalToolResultBlocks");
const CITATIONS = firstOf("citations.totalCitationEntries");
const THINKING = firstOf("thinking.thinkingBlockCount");
const DOCUMENTS = firstOf("projects.totalDocuments");

export const CLAUDE_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("claude"),
  summary: "Compares the conversations and projects of an export with those in the vault.",
  sourceInventoryUnavailableCode: "CLAUDE_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The Claude evaluator needs source counts for conversations, messages, attachments, tools, citations, thinking, projects, and documents.",
  categories: [
    category("conversations", "Conversations", "chats", firstOf("totalConversations"), "conversations"),
    category("messages", "Messages", "turns", firstOf("totalMessages"), "messages"),
    category(
      "attachments",
      "Attachments",
      "attached files",
      firstOf("attachments.totalAttachmentCount", "attachments.totalFileCount"),
      "resourceLike",
    ),
    category("toolCalls", "Tool Calls", "uses of tools", TOOL_CALLS, "toolCalls", "optional"),
    category("toolResults", "Tool Results", "results of tools", TOOL_RESULTS, "toolResults", "optional"),
    category("citations", "Citations", "citations", CITATIONS, "citations", "optional"),
    category("thinking", "Thinking", "extended thinking", THINKING, "thinkingBlocks", "optional"),
    category("projects", "Projects", "projects", firstOf("projects.totalProjects"), "projects", "optional"),
    category(
      "projectDocuments",
      "Project Documents",
      "documents of projects",
      DOCUMENTS,
      "projectDocuments",
      "optional",
    ),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    // The same errors may be counted in both places, so the larger number is taken instead of the
    // sum: 2 and 5 give 5, not 7. A place that is missing reads as 0 and leaves the other to
    // decide.
    return warnOf("CLAUDE_TOOL_ERRORS", "Claude source analysis found tool result errors.", {
      toolErrorCount: Math.max(count("toolUsage.toolErrorCount"), count("dataQuality.toolErrorCount")),
    });
  },
});
