import type { ThreadCitationMap } from "./thread-citation-map.ts";
import type { ThreadContextBudget } from "./thread-context-budget.ts";

/** Costs are in US dollars, durations in milliseconds, and shares in percent, here and in all that follows. */
export interface ThreadQuickStats {
  readonly totalTokens: number;
  readonly estimatedCostUsd: number;
  readonly avgLatencyMs: number;
  readonly messageCount: number;
  readonly llmCallCount: number;
  readonly toolCallCount: number;
  readonly successRate: number;
}

export interface ThreadTokenMetrics {
  readonly threadId: string;
  readonly totalInputTokens: number;
  readonly totalOutputTokens: number;
  readonly totalTokens: number;
  readonly totalReasoningTokens: number;
  readonly totalCachedInputTokens: number;
  readonly avgInputTokensPerCall: number;
  readonly avgOutputTokensPerCall: number;
  readonly llmCallCount: number;
  readonly estimatedCostUsd: number;
}

export interface ThreadLatencyMetrics {
  readonly threadId: string;
  readonly avgModelLatencyMs: number;
  readonly minModelLatencyMs: number;
  readonly maxModelLatencyMs: number;
  readonly p50ModelLatencyMs: number;
  readonly p95ModelLatencyMs: number;
  readonly avgToolLatencyMs: number;
  /** Of the runs that have ended. */
  readonly avgTraceDurationMs: number;
  readonly totalTraceDurationMs: number;
  readonly timeInModelGeneration: number;
  readonly timeInToolExecution: number;
  readonly timeInOther: number;
}

export interface ModelUsageEntry {
  readonly model: string;
  readonly provider: string;
  readonly displayName: string;
  readonly callCount: number;
  readonly totalTokens: number;
  readonly avgLatencyMs: number;
  readonly reasoningTokens: number;
  readonly estimatedCostUsd: number;
}

export interface ThreadModelUsage {
  readonly threadId: string;
  /** The most used first, as with tools. */
  readonly modelBreakdown: readonly ModelUsageEntry[];
  readonly currentModel: string;
  readonly primaryProvider: string;
  readonly modelSwitchCount: number;
}

export interface ToolUsageEntry {
  readonly toolId: string;
  readonly displayName: string;
  readonly callCount: number;
  readonly avgDurationMs: number;
  readonly successRate: number;
  /** Calls that the person or a rule did not allow. They count as no success. */
  readonly notAllowedCount: number;
}

export interface ThreadToolMetrics {
  readonly threadId: string;
  readonly toolCalls: readonly ToolUsageEntry[];
  readonly totalToolCalls: number;
  readonly uniqueToolsUsed: number;
}

/** What a conversation took so far, and what it rests on. */
export interface ThreadDashboard {
  readonly threadId: string;
  readonly threadTitle: string;
  /** Milliseconds since the epoch. */
  readonly lastUpdated: number;
  readonly quickStats: ThreadQuickStats;
  readonly tokens: ThreadTokenMetrics;
  readonly latency: ThreadLatencyMetrics;
  readonly models: ThreadModelUsage;
  readonly tools: ThreadToolMetrics;
  readonly contextBudget?: ThreadContextBudget;
  readonly citationMap?: ThreadCitationMap;
}
