import type { ThreadArtifact } from "../../../../../shared/agent/thread-artifact.ts";
import { formatDollars } from "../../formats/numbers.ts";
import { isOfSubscription, sumUsage } from "./sum-usage.ts";

/** What the models took for an answer. Nothing where they cost nothing. */
export function tellCost(artifacts: readonly ThreadArtifact[]): string | undefined {
  const { costUsd } = sumUsage(artifacts);
  if (costUsd === 0) return undefined;
  return artifacts.some(isOfSubscription)
    ? `${formatDollars(costUsd)} of your subscription`
    : formatDollars(costUsd);
}
