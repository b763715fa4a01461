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
  { startedAt }: Pick<RunConsumption, "startedAt">,
): WallClockStatus {
  const elapsedMs = Date.now() - startedAt;
  return {
    elapsedMs,
    softWallClockMs,
    maxWallClockMs,
    overSoftWallClock: Boolean(softWallClockMs) && elapsedMs >= softWallClockMs!,
    hardWallClockReached: elapsedMs >= maxWallClockMs,
  };
}
