/*
 * Carries a run's tool counters forward by the results of a step. A digest of tool name and
 * arguments, matched to the result by call id, tells whether the same call was made before. The
 * counters come back as a new object, but the set of earlier calls is changed in place, so one set
 * has to serve the whole run.
 */
import type { RunConsumption } from "../../../budgets/budget-config.ts";
import { digestOf } from "../../../memory/digest.ts";
import type { StepToolCall, StepToolResult } from "../../../memory/journal/agent-step.ts";
import type { ToolCatalogIndex } from "../../../tools/catalog/tool-catalog-index.ts";
import { mayHaveWritten } from "./may-have-written.ts";

type Counts = Pick<
  RunConsumption,
  "toolCallCount" | "consecutiveToolErrors" | "repeatedToolCallCount" | "writeActionCount"
>;

interface Counting {
  readonly calls: readonly StepToolCall[];
  /** Of the whole run. It grows with each step. */
  readonly earlierCalls: Set<string>;
  readonly catalog: Pick<ToolCatalogIndex, "getByProviderName">;
}

export function countToolCalls(
  before: Counts,
  results: readonly StepToolResult[],
  { calls, earlierCalls, catalog }: Counting,
): Counts {
  let { toolCallCount, consecutiveToolErrors, repeatedToolCallCount, writeActionCount } = before;
  for (const result of results) {
    const args = calls.find(({ toolCallId }) => toolCallId === result.toolCallId)?.args;
    const call = digestOf(JSON.stringify([result.toolName, args]));
    toolCallCount += 1;
    // A success ends the streak: error, error, success, error leaves 1.
    consecutiveToolErrors = result.error === null ? 0 : consecutiveToolErrors + 1;
    if (earlierCalls.has(call)) repeatedToolCallCount += 1;
    if (mayHaveWritten(result, catalog)) writeActionCount += 1;
    // Added after the check, so of two equal calls in one step only the second is a repeat.
    earlierCalls.add(call);
  }
  return { toolCallCount, consecutiveToolErrors, repeatedToolCallCount, writeActionCount };
}
