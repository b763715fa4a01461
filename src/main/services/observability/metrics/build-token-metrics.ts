import type { ThreadTokenMetrics } from "../../../../../shared/observability/thread-dashboard.ts";
import type { StepAggregates } from "./query-step-aggregates.ts";
import { toCostPrecision } from "./rounding.ts";

export function buildTokenMetrics(
  threadId: string,
  steps: StepAggregates,
  totalCost: number,
): ThreadTokenMetrics {
  const { promptTokens, completionTokens, llmCallCount } = steps;
  const perCall = (tokens: number) => Math.round(tokens / Math.max(1, llmCallCount));
  return {
    threadId,
    totalInputTokens: promptTokens,
    totalOutputTokens: completionTokens,
    totalTokens: steps.totalTokens,
    totalReasoningTokens: steps.reasoningTokens,
    totalCachedInputTokens: steps.cachedTokens,
    avgInputTokensPerCall: perCall(promptTokens),
    avgOutputTokensPerCall: perCall(completionTokens),
    llmCallCount,
    estimatedCostUsd: toCostPrecision(totalCost),
  };
}
