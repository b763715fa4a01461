import type { BudgetConfig, RunConsumption } from "./budget-config.ts";
import { dailySpendTracker } from "./daily-spend-tracker.ts";
import { getWallClockStatus } from "./get-wall-clock-status.ts";

export type BudgetStopReason =
  | "max_steps_reached"
  | "max_tokens_reached"
  | "max_wall_clock_reached"
  | "max_tool_calls_reached"
  | "max_consecutive_errors_reached"
  | "max_repeated_tool_calls_reached"
  | "max_cost_reached"
  | "daily_max_cost_reached"
  | "max_approval_escalations_reached"
  | "max_write_actions_reached";

export interface BudgetCheckResult {
  readonly exhausted: boolean;
  readonly reason: BudgetStopReason | null;
}

/** Whether a run must stop now. The first limit that it has reached says why. */
export function checkBudgetLimits(
  budget: BudgetConfig,
  run: RunConsumption,
  dailySpend = dailySpendTracker,
): BudgetCheckResult {
  const { promptTokens, completionTokens, totalTokens } = run.accumulatedUsage;
  const limits: readonly (readonly [isReached: boolean, BudgetStopReason])[] = [
    [isReached(run.currentStep, budget.maxSteps), "max_steps_reached"],
    [isReached(totalTokens, budget.maxTotalTokens), "max_tokens_reached"],
    [isReached(promptTokens, budget.maxPromptTokens), "max_tokens_reached"],
    [isReached(completionTokens, budget.maxCompletionTokens), "max_tokens_reached"],
    [getWallClockStatus(budget, run).hardWallClockReached, "max_wall_clock_reached"],
    [isReached(run.toolCallCount, budget.maxToolCalls), "max_tool_calls_reached"],
    [isReached(run.consecutiveToolErrors, budget.maxConsecutiveToolErrors), "max_consecutive_errors_reached"],
    [isReached(run.repeatedToolCallCount, budget.maxRepeatedToolCalls), "max_repeated_tool_calls_reached"],
    [isReached(run.accumulatedCost, budget.maxCostUsd), "max_cost_reached"],
    [dailySpend.isDailyUsdCapReached(budget.dailyMaxUsd), "daily_max_cost_reached"],
    [
      isReached(run.approvalEscalationCount, budget.maxApprovalEscalations),
      "max_approval_escalations_reached",
    ],
    [isReached(run.writeActionCount, budget.maxWriteActions), "max_write_actions_reached"],
  ];
  const reason = limits.find(([isLimitReached]) => isLimitReached)?.[1] ?? null;
  return { exhausted: reason !== null, reason };
}

function isReached(used: number, limit: number | null): boolean {
  return limit !== null && used >= limit;
}
