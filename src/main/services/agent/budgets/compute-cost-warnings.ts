import type { BudgetConfig, RunConsumption } from "./budget-config.ts";
import { dailySpendTracker } from "./daily-spend-tracker.ts";

export interface CostWarning {
  readonly scope: "run" | "daily";
  readonly spentUsd: number;
  readonly capUsd: number;
  /** The share of the cap that is spent, below 1. */
  readonly percent: number;
}

/** From this share of a cap on, the user is warned. */
export const COST_WARNING_RATIO = 0.75;

/** Tells of caps that are nearly used up. One that is used up stops the run instead. */
export function computeCostWarnings(
  { maxCostUsd, dailyMaxUsd }: Pick<BudgetConfig, "maxCostUsd" | "dailyMaxUsd">,
  { accumulatedCost }: Pick<RunConsumption, "accumulatedCost">,
  dailySpend = dailySpendTracker,
): CostWarning[] {
  return [
    ...warnOf("run", accumulatedCost, maxCostUsd),
    ...warnOf("daily", dailySpend.getDailyUsdSpent(), dailyMaxUsd),
  ];
}

function warnOf(scope: CostWarning["scope"], spentUsd: number, capUsd: number | null = null): CostWarning[] {
  if (capUsd === null || capUsd <= 0) return [];
  const percent = spentUsd / capUsd;
  return percent >= COST_WARNING_RATIO && percent < 1 ? [{ scope, spentUsd, capUsd, percent }] : [];
}
