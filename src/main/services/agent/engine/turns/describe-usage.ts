/*
 * Sums up a finished run as one usage record. The tokens and the cost come from what the run's
 * state has added up, the names and the finish reason from its last step.
 */
import { randomUUID } from "node:crypto";
import type { New, UsageRecord } from "../../jobs/run-artifacts.ts";
import type { RunResult } from "../steps/run-result.ts";

interface EndedRun {
  readonly executionId: string;
  readonly threadId: string;
  readonly result: RunResult;
}

/** What one attempt at an answer has taken. Nothing where no model has answered. */
export function describeUsage({ executionId, threadId, result }: EndedRun): New<UsageRecord> | undefined {
  const { journalSteps, state } = result;
  // Where steps used different models, the whole usage goes to the last one.
  const last = journalSteps.at(-1);
  if (!last) return undefined;
  const { provider, model } = last.modelRequest;
  // Counts that weren't reported are recorded as 0; all others pass through unchanged.
  const { cachedTokens = 0, reasoningTokens = 0, ...tokens } = state.accumulatedUsage;
  return {
    id: randomUUID(),
    jobId: executionId,
    threadId,
    provider,
    model,
    usage: { ...tokens, cachedTokens, reasoningTokens },
    estimatedCost: state.accumulatedCost,
    finishReason: last.modelResponse.finishReason,
  };
}
