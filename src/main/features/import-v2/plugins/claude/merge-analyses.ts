import { computeDistributionStats } from "../../shared/distribution-stats.ts";
import { describeMessageCounts } from "../ai-conversations/describe-message-counts.ts";
import { addCounts } from "../ai-conversations/tally.ts";
import { dateSpanDays, mergeTimeBounds } from "../ai-conversations/time-bounds.ts";
import { mergeToolCategories as mergeClaudeToolCategories } from "../ai-conversations/tool-categories.ts";
import type { ClaudeSourceAnalysis } from "./source-analysis.ts";

export function mergeClaudeAnalyses(analyses: readonly ClaudeSourceAnalysis[]): ClaudeSourceAnalysis {
  if (analyses.length === 0) throw new Error("mergeClaudeAnalyses: at least one analysis is required");
  return analyses.reduce(mergeTwo);
}

function mergeTwo(left: ClaudeSourceAnalysis, right: ClaudeSourceAnalysis): ClaudeSourceAnalysis {
  const summed = addCounts(left, right);
  const bounds = mergeTimeBounds(left.temporal, right.temporal);
  const join = (listOf: (analysis: ClaudeSourceAnalysis) => number[]) => [...listOf(left), ...listOf(right)];
  const perConversationMessageCounts = join(
    (each) => each.conversationStructure.perConversationMessageCounts,
  );
  const perBlockThinkingLengths = join((each) => each.thinking.perBlockThinkingLengths);
  const perProjectDocCounts = join((each) => each.projects.perProjectDocCounts);
  return {
    ...summed,
    version: 1,
    export: {
      ...summed.export,
      hasUserData: left.export.hasUserData || right.export.hasUserData,
      hasProjects: left.export.hasProjects || right.export.hasProjects,
      hasMemories: left.export.hasMemories || right.export.hasMemories,
    },
    temporal: { ...summed.temporal, ...bounds, dateSpanDays: dateSpanDays(bounds) },
    conversationStructure: {
      ...summed.conversationStructure,
      ...describeMessageCounts(perConversationMessageCounts),
      perConversationMessageCounts,
    },
    toolUsage: {
      ...summed.toolUsage,
      toolCategories: mergeClaudeToolCategories(
        left.toolUsage.toolCategories,
        right.toolUsage.toolCategories,
      ),
    },
    thinking: {
      ...summed.thinking,
      thinkingLengthStats: computeDistributionStats(perBlockThinkingLengths),
      perBlockThinkingLengths,
    },
    projects: {
      ...summed.projects,
      docsPerProjectStats: computeDistributionStats(perProjectDocCounts),
      perProjectDocCounts,
    },
    memories: {
      ...summed.memories,
      hasConversationMemory: left.memories.hasConversationMemory || right.memories.hasConversationMemory,
    },
  };
}
