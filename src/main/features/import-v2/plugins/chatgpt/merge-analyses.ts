import { isRecord } from "../../../../libs/parse-record.ts";
import { describeMessageCounts } from "./analyze-conversations.ts";
import type { ChatGptSourceAnalysis } from "./source-analysis.ts";
import { dateSpanDays, mergeTimeBounds } from "./time-bounds.ts";
import { mergeChatGptToolCategories } from "./tool-categories.ts";

/** One analysis for all files of an export. */
export function mergeChatGptAnalyses(analyses: readonly ChatGptSourceAnalysis[]): ChatGptSourceAnalysis {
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

/** Adds up all numbers of two records, however deep they lie. What only one of them has stays. */
export function addCounts<Counts extends object>(left: Counts, right: Counts): Counts {
  const sums = Object.entries(right).map(([key, added]) => {
    const known: unknown = Object.hasOwn(left, key) ? left[key as keyof Counts] : undefined;
    if (typeof known === "number") return [key, known + added];
    return [key, isRecord(known) ? addCounts<object>(known, added) : added];
  });
  return { ...left, ...Object.fromEntries(sums) };
}
