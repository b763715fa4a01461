import type { LanguageModelUsage } from "ai";
import type { RunUsage } from "../../../events/run-moments.ts";

type ReportedUsage = Pick<LanguageModelUsage, "inputTokens" | "outputTokens"> & {
  readonly inputTokenDetails?: Pick<LanguageModelUsage["inputTokenDetails"], "cacheReadTokens">;
  readonly outputTokenDetails?: Pick<LanguageModelUsage["outputTokenDetails"], "reasoningTokens">;
};

export function normalizeModelUsage(usage: ReportedUsage): RunUsage {
  const { inputTokens: promptTokens = 0, outputTokens: completionTokens = 0 } = usage;
  return {
    promptTokens,
    completionTokens,
    totalTokens: promptTokens + completionTokens,
    ...onlyKnown({
      reasoningTokens: usage.outputTokenDetails?.reasoningTokens,
      cachedTokens: usage.inputTokenDetails?.cacheReadTokens,
    }),
  };
}

export function addUsage(one: RunUsage, other: RunUsage): RunUsage {
  return {
    promptTokens: one.promptTokens + other.promptTokens,
    completionTokens: one.completionTokens + other.completionTokens,
    totalTokens: one.totalTokens + other.totalTokens,
    ...onlyKnown({
      reasoningTokens: addKnown(one.reasoningTokens, other.reasoningTokens),
      cachedTokens: addKnown(one.cachedTokens, other.cachedTokens),
    }),
  };
}

function addKnown(one: number | undefined, other: number | undefined): number | undefined {
  return one === undefined && other === undefined ? undefined : (one ?? 0) + (other ?? 0);
}

function onlyKnown(counts: {
  readonly reasoningTokens: number | undefined;
  readonly cachedTokens: number | undefined;
}): Pick<RunUsage, "reasoningTokens" | "cachedTokens"> {
  const { reasoningTokens, cachedTokens } = counts;
  return {
    ...(reasoningTokens !== undefined && { reasoningTokens }),
    ...(cachedTokens !== undefined && { cachedTokens }),
  };
}
