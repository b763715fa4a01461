import type { ThreadQuickStats } from "../../../../../shared/observability/thread-dashboard.ts";
import type { RunAggregates } from "./query-run-aggregates.ts";
import type { StepAggregates } from "./query-step-aggregates.ts";
import { toCostPrecision, toPercentPrecision } from "./rounding.ts";

export const EMPTY_QUICK_STATS: ThreadQuickStats = {
  totalTokens: 0,
  estimatedCostUsd: 0,
  avgLatencyMs: 0,
  messageCount: 0,
  llmCallCount: 0,
  toolCallCount: 0,
  successRate: 100,
};

export interface ThreadFigures {
  readonly steps: StepAggregates;
  readonly runs: RunAggregates;
  /** In ascending order. */
  readonly latencies: readonly number[];
  readonly messageCount: number;
  readonly toolCallCount: number;
}

export function buildQuickStats(figures: ThreadFigures): ThreadQuickStats {
  const { steps, runs, latencies, messageCount, toolCallCount } = figures;
  const { totalTokens, llmCallCount } = steps;
  const attempts = runs.totalRuns + llmCallCount;
  const failures = runs.failedRuns + steps.errorCount;
  return {
    totalTokens,
    llmCallCount,
    messageCount,
    toolCallCount,
    estimatedCostUsd: toCostPrecision(runs.totalCost),
    avgLatencyMs: Math.round(sumOf(latencies) / Math.max(1, latencies.length)),
    successRate: attempts > 0 ? toPercentPrecision(((attempts - failures) / attempts) * 100) : 100,
  };
}

export const sumOf = (values: readonly number[]): number => values.reduce((sum, value) => sum + value, 0);
