/*
 * Folds the analyses of several export files into one, two at a time from left to right. Counts
 * are summed first, and what a sum can't express is then worked out separately and laid over the
 * result.
 */
import { describeMessageCounts } from "../ai-conversations/describe-message-counts.ts";
import { addCounts } from "../ai-conversations/tally.ts";
import { dateSpanDays, mergeTimeBounds } from "../ai-conversations/time-bounds.ts";
import { mergeToolCategories as mergeChatGptToolCategories } from "../ai-conversations/tool-categories.ts";
import type { ChatGptSourceAnalysis } from "./source-analysis.ts";

/** One analysis for all files of an export. */
export function mergeChatGptAnalyses(analyses: readonly ChatGptSourceAnalysis[]): ChatGptSourceAnalysis {
  // Without a start value reduce would fail on an empty list anyway; this names the cause. A
  // single analysis is returned as it is.
  if (analyses.length === 0) throw new Error("mergeChatGptAnalyses: at least one analysis is required");
  return analyses.reduce(mergeTwo);
}

function mergeTwo(left: ChatGptSourceAnalysis, right: ChatGptSourceAnalysis): ChatGptSourceAnalysis {
  const summed = addCounts(left, right);
  const bounds = mergeTimeBounds(left.temporal, right.temporal);
  const perConversationMessageCounts = [
    ...left.conversationStructure.perConversationMessageCounts,
    ...right.conversationStructure.perConversationMessageCounts,
  ];
  // The order of the spreads matters: each later entry replaces its summed namesake. Branch
  // factors of 3 and 5 must give 5, not 8, and the first manifest version found wins.
  return {
    ...summed,
    version: 1,
    export: {
      ...summed.export,
      hasManifest: left.export.hasManifest || right.export.hasManifest,
      hasUserData: left.export.hasUserData || right.export.hasUserData,
      exportManifestVersion: left.export.exportManifestVersion ?? right.export.exportManifestVersion,
    },
    temporal: { ...summed.temporal, ...bounds, dateSpanDays: dateSpanDays(bounds) },
    conversationStructure: {
      ...summed.conversationStructure,
      ...describeMessageCounts(perConversationMessageCounts),
      maxBranchFactor: Math.max(
        left.conversationStructure.maxBranchFactor,
        right.conversationStructure.maxBranchFactor,
      ),
      perConversationMessageCounts,
    },
    toolUsage: {
      ...summed.toolUsage,
      toolCategories: mergeChatGptToolCategories(
        left.toolUsage.toolCategories,
        right.toolUsage.toolCategories,
      ),
    },
  };
}
