/*
 * Condenses a run's journal and state into a single completion event, and does nothing where the
 * run has no telemetry.
 */
import { getWallClockStatus } from "../../budgets/get-wall-clock-status.ts";
import type { RunConfig } from "./run-config.ts";
import type { RunJournalStep, RunState } from "./run-result.ts";

export interface CompletedRun extends Pick<RunConfig, "telemetry" | "budgetConfig"> {
  readonly state: RunState;
  readonly startedAt: number;
}

const ERROR_REASONS: readonly string[] = ["error", "content-filter"];

export function publishRunCompleted(
  { telemetry, budgetConfig, state, startedAt }: CompletedRun,
  journalSteps: readonly RunJournalStep[],
  finalText: string | null,
  finishReason: string,
  stopCondition: string,
): void {
  if (!telemetry) return;
  // Steps without a finish reason drop out here, so they count neither as errors nor among the
  // reasons, though stepCount still has them.
  const reasons = journalSteps.map(({ modelResponse }) => modelResponse.finishReason).filter(Boolean);
  const errorStepCount = reasons.filter((reason) => ERROR_REASONS.includes(reason)).length;
  const { hardWallClockReached, ...wallClock } = getWallClockStatus(budgetConfig, state);
  // Reasons are told once each: "tool-calls", "tool-calls", "stop" gives two. A clock that was set
  // back gives a duration of 0, not a negative one.
  telemetry.publishExecutionCompleted({
    finalText,
    finishReason,
    stopCondition,
    wallClock,
    errorStepCount,
    totalUsage: state.accumulatedUsage,
    totalCostUsd: state.accumulatedCost,
    stepCount: journalSteps.length,
    durationMs: Math.max(Date.now() - startedAt, 0),
    stepFinishReasons: [...new Set(reasons)],
    hadModelErrorSteps: errorStepCount > 0,
  });
}
