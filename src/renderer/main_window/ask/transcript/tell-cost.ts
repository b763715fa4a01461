import type { ThreadArtifact } from "../../../../../shared/agent/thread-artifact.ts";
import { formatDollars } from "../../formats/numbers.ts";
import { sumUsage } from "./sum-usage.ts";

/** What the models took for an answer. Nothing where they cost nothing. */
export function tellCost(artifacts: readonly ThreadArtifact[]): string | undefined {
  const { costUsd } = sumUsage(artifacts);
  return costUsd > 0 ? formatDollars(costUsd) : undefined;
}
