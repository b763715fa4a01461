import type { StepFigures } from "./step-figures.ts";

const COUNTS = [
  "totalTokens",
  "promptTokens",
  "completionTokens",
  "reasoningTokens",
  "cachedTokens",
] as const satisfies readonly (keyof StepFigures)[];

export interface StepAggregates extends Readonly<Record<(typeof COUNTS)[number], number>> {
  readonly llmCallCount: number;
  /** How many of the calls were undone. */
  readonly errorCount: number;
}

export function queryStepAggregates(steps: readonly StepFigures[]): StepAggregates {
  const sums = COUNTS.map((name) => [name, steps.reduce((sum, step) => sum + step[name], 0)]);
  return {
    ...(Object.fromEntries(sums) as Pick<StepAggregates, (typeof COUNTS)[number]>),
    llmCallCount: steps.length,
    errorCount: steps.filter(({ isRolledBack }) => isRolledBack).length,
  };
}

/** In ascending order. Calls that nobody has timed are left out. */
export function queryModelLatencies(steps: readonly StepFigures[]): number[] {
  return steps.flatMap(({ latencyMs }) => latencyMs ?? []).sort((one, other) => one - other);
}
