import type { ThreadToolMetrics } from "../../../../../shared/observability/thread-dashboard.ts";
import { queryToolCallCount, type ToolUse } from "./query-tool-breakdown.ts";
import { toPercentPrecision } from "./rounding.ts";

export function buildToolMetricsFromRows(threadId: string, breakdown: readonly ToolUse[]): ThreadToolMetrics {
  return {
    threadId,
    toolCalls: breakdown.map(({ toolName, successCount, ...counts }) => ({
      toolId: toolName,
      displayName: toolName,
      ...counts,
      successRate: toPercentPrecision((successCount / counts.callCount) * 100),
    })),
    totalToolCalls: queryToolCallCount(breakdown),
    uniqueToolsUsed: breakdown.length,
  };
}
