/*
 * Tells which models a conversation used, how often, and at what cost. Steps and earlier attempts
 * are grouped by model and provider, each group becomes one entry, and the primary provider is
 * then found from those entries. Earlier attempts add tokens and cost but no calls. The current
 * model and the number of switches come from the steps alone, whose order therefore matters.
 */
import type {
  ModelUsageEntry,
  ThreadModelUsage,
} from "../../../../../shared/observability/thread-dashboard.ts";
import { sumOf } from "./build-quick-stats.ts";
import { computeModelCost } from "./compute-model-cost.ts";
import { toCostPrecision } from "./rounding.ts";
import type { StepFigures } from "./step-figures.ts";
import type { ModelTokens } from "./token-counts.ts";

const UNKNOWN = "unknown";

export function emptyModelUsage(threadId: string): ThreadModelUsage {
  return { threadId, modelBreakdown: [], currentModel: "", primaryProvider: "", modelSwitchCount: 0 };
}

/** Takes all calls of a conversation, in their order, and what was taken besides. */
export function buildModelUsage(
  threadId: string,
  steps: readonly StepFigures[],
  earlierAttempts: readonly ModelTokens[],
): ThreadModelUsage {
  const last = steps.at(-1);
  // Without a step the result is empty, even if there were earlier attempts. Past this line the
  // breakdown has at least one entry.
  if (!last) return emptyModelUsage(threadId);
  const modelBreakdown = queryModelBreakdown(steps, earlierAttempts);
  // Compares each step with the one before, so going from one model to another and back counts as
  // two switches.
  const switches = steps.filter(({ model }, index) => index > 0 && model !== steps[index - 1]!.model);
  return {
    threadId,
    modelBreakdown,
    currentModel: last.model ?? modelBreakdown[0]!.model,
    primaryProvider: findPrimaryProvider(modelBreakdown),
    modelSwitchCount: switches.length,
  };
}

/** The most used first. */
export function queryModelBreakdown(
  steps: readonly StepFigures[],
  earlierAttempts: readonly ModelTokens[],
): ModelUsageEntry[] {
  // The pair is written as JSON because a Map compares arrays by identity. A missing model or
  // provider becomes null there, so such takings share a group.
  const groups = Map.groupBy([...steps, ...earlierAttempts], ({ model, provider }) =>
    JSON.stringify([model, provider]),
  );
  // The sort is stable: entries with equally many calls stay in the order in which they first
  // appeared.
  return [...groups.values()].map(describeUse).sort((one, other) => other.callCount - one.callCount);
}

function describeUse(takings: readonly (ModelTokens | StepFigures)[]): ModelUsageEntry {
  const { model, provider } = takings[0]!;
  // Tells steps from earlier attempts by whether the property exists. A step without a measured
  // latency is still a call.
  const calls = takings.filter((taking) => "latencyMs" in taking);
  // Leaves out missing latencies, so they don't pull the average down: none, 200 and 400 give 300
  // over three calls.
  const latencies = calls.flatMap(({ latencyMs }) => latencyMs ?? []);
  // Call by call, since long prompts have prices of their own.
  const costs = takings.map(
    ({ promptTokens, completionTokens, cachedTokens }) =>
      computeModelCost(model ?? UNKNOWN, promptTokens, completionTokens, cachedTokens).totalCost,
  );
  return {
    model: model ?? UNKNOWN,
    provider: provider ?? UNKNOWN,
    displayName: model ?? UNKNOWN,
    callCount: calls.length,
    totalTokens: sumOf(takings.map(({ totalTokens }) => totalTokens)),
    avgLatencyMs: Math.round(sumOf(latencies) / Math.max(1, latencies.length)),
    reasoningTokens: sumOf(takings.map(({ reasoningTokens }) => reasoningTokens)),
    estimatedCostUsd: toCostPrecision(sumOf(costs)),
  };
}

/** Who has answered most. Of several, a known one, and then the first by name. */
function findPrimaryProvider(breakdown: readonly ModelUsageEntry[]): string {
  // One provider can have several entries, one for each model, so their calls are added up before
  // comparing.
  const byProvider = Map.groupBy(breakdown, ({ provider }) => provider);
  const [first] = [...byProvider]
    .map(([provider, entries]) => ({ provider, calls: sumOf(entries.map(({ callCount }) => callCount)) }))
    .sort(
      (one, other) =>
        other.calls - one.calls ||
        Number(one.provider === UNKNOWN) - Number(other.provider === UNKNOWN) ||
        (one.provider < other.provider ? -1 : 1),
    );
  // Exists because buildModelUsage returns early without steps, so the breakdown isn't empty here.
  return first!.provider;
}
