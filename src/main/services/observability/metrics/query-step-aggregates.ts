import type { StepFigures } from "./step-figures.ts";
import { sumTokens, type TokenCounts } from "./token-counts.ts";

export interface StepAggregates extends TokenCounts {
  readonly llmCallCount: number;
  /** How many of the calls were undone. */
  readonly errorCount: number;
}

export function queryStepAggregates(
  steps: readonly StepFigures[],
  earlierAttempts: readonly TokenCounts[] = [],
): StepAggregates {
  return {
    ...sumTokens([...steps, ...earlierAttempts]),
    llmCallCount: steps.length,
    errorCount: steps.filter(({ isRolledBack }) => isRolledBack).length,
  };
}

/** In ascending order. Calls that nobody has timed are left out. */
export function queryModelLatencies(steps: readonly StepFigures[]): number[] {
  return steps.flatMap(({ latencyMs }) => latencyMs ?? []).sort((one, other) => one - other);
}
