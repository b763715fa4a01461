import type Database from "better-sqlite3";
import type { MetricsDatabases } from "./metrics-databases.ts";
import type { StepFigures } from "./step-figures.ts";

const COUNTS = [
  "totalTokens",
  "promptTokens",
  "completionTokens",
  "reasoningTokens",
  "cachedTokens",
] as const satisfies readonly (keyof StepFigures)[];

type TokenCounts = Readonly<Record<(typeof COUNTS)[number], number>>;

export interface StepAggregates extends TokenCounts {
  readonly llmCallCount: number;
  /** How many of the calls were undone. */
  readonly errorCount: number;
}

export function queryStepAggregates(steps: readonly StepFigures[]): StepAggregates {
  const sums = COUNTS.map((name) => [name, steps.reduce((sum, step) => sum + step[name], 0)]);
  return {
    ...(Object.fromEntries(sums) as TokenCounts),
    llmCallCount: steps.length,
    errorCount: steps.filter(({ isRolledBack }) => isRolledBack).length,
  };
}

const USAGE = `
  SELECT total(total_tokens) AS totalTokens, total(prompt_tokens) AS promptTokens,
    total(completion_tokens) AS completionTokens, total(reasoning_tokens) AS reasoningTokens,
    total(cached_tokens) AS cachedTokens
  FROM jobs.usage_records WHERE thread_id = ?`;

/** The journal knows only the last attempt at an answer, although each is paid for. */
export function addEarlierAttempts(
  { jobsAttached }: Pick<MetricsDatabases, "jobsAttached">,
  db: Database.Database,
  threadId: string,
  steps: StepAggregates,
): StepAggregates {
  if (!jobsAttached) return steps;
  const usage = db.prepare<string, TokenCounts>(USAGE).get(threadId)!;
  const all = COUNTS.map((name) => [name, Math.max(steps[name], usage[name])]);
  return { ...steps, ...(Object.fromEntries(all) as TokenCounts) };
}

/** In ascending order. Calls that nobody has timed are left out. */
export function queryModelLatencies(steps: readonly StepFigures[]): number[] {
  return steps.flatMap(({ latencyMs }) => latencyMs ?? []).sort((one, other) => one - other);
}
