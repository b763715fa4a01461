import type { BudgetConfig, RunConsumption } from "./budget-config.ts";

export interface WallClockStatus {
  readonly elapsedMs: number;
  readonly softWallClockMs: number | null;
  readonly maxWallClockMs: number;
  readonly overSoftWallClock: boolean;
  readonly hardWallClockReached: boolean;
}

export function getWallClockStatus(
  { softWallClockMs = null, maxWallClockMs }: Pick<BudgetConfig, "softWallClockMs" | "maxWallClockMs">,
  { startedAt, waitedMs = 0 }: Pick<RunConsumption, "startedAt" | "waitedMs">,
): WallClockStatus {
  const elapsedMs = Date.now() - startedAt;
  const workedMs = elapsedMs - waitedMs;
  return {
    elapsedMs,
    softWallClockMs,
    maxWallClockMs,
    overSoftWallClock: Boolean(softWallClockMs) && workedMs >= softWallClockMs!,
    hardWallClockReached: workedMs >= maxWallClockMs,
  };
}
