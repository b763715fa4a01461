import type {
  ModelUsageEntry,
  ThreadModelUsage,
} from "../../../../../shared/observability/thread-dashboard.ts";
import { sumOf } from "./build-quick-stats.ts";
import { computeModelCost } from "./compute-model-cost.ts";
import { toCostPrecision } from "./rounding.ts";
import type { StepFigures } from "./step-figures.ts";

const UNKNOWN = "unknown";

export function emptyModelUsage(threadId: string): ThreadModelUsage {
  return { threadId, modelBreakdown: [], currentModel: "", primaryProvider: "", modelSwitchCount: 0 };
}

/** Takes all calls of a conversation, in their order. */
export function buildModelUsage(threadId: string, steps: readonly StepFigures[]): ThreadModelUsage {
  const last = steps.at(-1);
  if (!last) return emptyModelUsage(threadId);
  const modelBreakdown = queryModelBreakdown(steps);
  const switches = steps.filter(({ model }, index) => index > 0 && model !== steps[index - 1]!.model);
  return {
    ...{ threadId, modelBreakdown },
    currentModel: last.model ?? modelBreakdown[0]!.model,
    primaryProvider: findPrimaryProvider(modelBreakdown),
    modelSwitchCount: switches.length,
  };
}

/** The most used first. */
export function queryModelBreakdown(steps: readonly StepFigures[]): ModelUsageEntry[] {
  const groups = Map.groupBy(steps, ({ model, provider }) => JSON.stringify([model, provider]));
  return [...groups.values()].map(describeUse).sort((one, other) => other.callCount - one.callCount);
}

function describeUse(steps: readonly StepFigures[]): ModelUsageEntry {
  const { model, provider } = steps[0]!;
  const latencies = steps.flatMap(({ latencyMs }) => latencyMs ?? []);
  // Call by call, since long prompts have prices of their own.
  const costs = steps.map(
    (step) =>
      computeModelCost(model ?? UNKNOWN, step.promptTokens, step.completionTokens, step.cachedTokens)
        .totalCost,
  );
  return {
    ...{ model: model ?? UNKNOWN, provider: provider ?? UNKNOWN, displayName: model ?? UNKNOWN },
    callCount: steps.length,
    totalTokens: sumOf(steps.map(({ totalTokens }) => totalTokens)),
    avgLatencyMs: Math.round(sumOf(latencies) / Math.max(1, latencies.length)),
    reasoningTokens: sumOf(steps.map(({ reasoningTokens }) => reasoningTokens)),
    estimatedCostUsd: toCostPrecision(sumOf(costs)),
  };
}

/** Who has answered most. Of several, a known one, and then the first by name. */
function findPrimaryProvider(breakdown: readonly ModelUsageEntry[]): string {
  const byProvider = Map.groupBy(breakdown, ({ provider }) => provider);
  const [first] = [...byProvider]
    .map(([provider, entries]) => ({ provider, calls: sumOf(entries.map(({ callCount }) => callCount)) }))
    .sort(
      (one, other) =>
        other.calls - one.calls ||
        Number(one.provider === UNKNOWN) - Number(other.provider === UNKNOWN) ||
        (one.provider < other.provider ? -1 : 1),
    );
  return first!.provider;
}
