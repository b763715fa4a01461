/*
 * Declares how an export of ChatGPT is compared with the vault, mixing three kinds of count: the
 * first path that holds one, the sum of several paths, and the sum within a record of names.
 * Conversations, messages, roles and files are required, tool calls and citations optional. An
 * empty record of tools counts as 0, a missing one as null.
 */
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

/**
 * Both citation paths serve the category and the caveat below, which have to agree on what was
 * counted as a web citation.
 */
const CITATIONS = "searchCitations.totalCitationEntries";
const WEB_CITATIONS = "searchCitations.webpageCitationCount";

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
      firstOf(WEB_CITATIONS, CITATIONS),
      "citations",
      "optional",
    ),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    // With 5 citations, 3 of them to web pages, the category expects 3 and the caveat tells of 2.
    // If the web count is missing, its fallback is the total, so 5 - 5 = 0 and no caveat appears;
    // a fallback to 0 would report all 5 as citing files.
    return [
      ...warnOf("CHATGPT_INCOMPLETE_MESSAGES", "ChatGPT source analysis found incomplete messages.", {
        incompleteMessages: count("dataQuality.incompleteMessageCount"),
      }),
      ...warnOf(
        "CHATGPT_FILE_CITATIONS_NOT_IMPORTED",
        "Where answers of ChatGPT cite a file instead of a web page, the citation is not imported.",
        { fileCitations: count(CITATIONS) - count(WEB_CITATIONS, CITATIONS) },
        "informational",
      ),
    ];
  },
});
