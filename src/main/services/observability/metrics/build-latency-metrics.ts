/*
 * Sums up how long a conversation's model calls and tools took and what share of the total run
 * time each had. The figures for the model come from the single latencies, those for tools from
 * averages per tool, and the total from the run aggregates. Without model latencies the result is
 * the empty set of figures, even if tools ran.
 */
import type { ThreadLatencyMetrics } from "../../../../../shared/observability/thread-dashboard.ts";
import { sumOf } from "./build-quick-stats.ts";
import type { RunAggregates } from "./query-run-aggregates.ts";
import { queryToolCallCount, type ToolUse } from "./query-tool-breakdown.ts";

export function emptyLatencyMetrics(threadId: string): ThreadLatencyMetrics {
  return {
    threadId,
    avgModelLatencyMs: 0,
    minModelLatencyMs: 0,
    maxModelLatencyMs: 0,
    p50ModelLatencyMs: 0,
    p95ModelLatencyMs: 0,
    avgToolLatencyMs: 0,
    avgTraceDurationMs: 0,
    totalTraceDurationMs: 0,
    timeInModelGeneration: 0,
    timeInToolExecution: 0,
    timeInOther: 100,
  };
}

/** Where the time went. Takes the latencies in ascending order. */
export function buildLatencyMetrics(
  threadId: string,
  latencies: readonly number[],
  runs: RunAggregates,
  tools: readonly ToolUse[],
): ThreadLatencyMetrics {
  // Has to come first: the minimum, maximum and percentiles below read elements that an empty list
  // lacks.
  if (latencies.length === 0) return emptyLatencyMetrics(threadId);
  const modelMs = sumOf(latencies);
  // Averages are multiplied back by their counts, so a tool called often weighs more than one
  // called once.
  const toolMs = sumOf(tools.map(({ avgDurationMs, callCount }) => avgDurationMs * callCount));
  // A total of 0 is replaced by 1 to avoid dividing by zero, and the cap holds the result at 100.
  // 300 ms of 1200 ms give 25.
  const shareOf = (spentMs: number) =>
    Math.min(100, Math.round((spentMs / (runs.totalDurationMs || 1)) * 100));
  const timeInModelGeneration = shareOf(modelMs);
  const timeInToolExecution = shareOf(toolMs);
  // Percentiles are picked, not interpolated: of ten latencies p50 is the fifth and p95 the tenth.
  // The rest of the time stops at 0, as with shares of 70 and 50.
  return {
    threadId,
    avgModelLatencyMs: Math.round(modelMs / latencies.length),
    minModelLatencyMs: Math.round(latencies[0]!),
    maxModelLatencyMs: Math.round(latencies.at(-1)!),
    p50ModelLatencyMs: percentile(latencies, 0.5),
    p95ModelLatencyMs: percentile(latencies, 0.95),
    avgToolLatencyMs: Math.round(toolMs / Math.max(1, queryToolCallCount(tools))),
    avgTraceDurationMs: Math.round(runs.avgDurationMs),
    totalTraceDurationMs: Math.round(runs.totalDurationMs),
    timeInModelGeneration,
    timeInToolExecution,
    timeInOther: Math.max(0, 100 - timeInModelGeneration - timeInToolExecution),
  };
}

/** The smallest value that this share of all values doesn't exceed. */
const percentile = (ascending: readonly number[], share: number): number =>
  Math.round(ascending[Math.ceil(ascending.length * share) - 1]!);
