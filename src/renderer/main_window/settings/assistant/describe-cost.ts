import type { Spending } from "../../../../../shared/agent/spending.ts";
import { isPriceUnknown } from "../../../../../shared/models/static-models.ts";
import { formatDollars } from "../../formats/numbers.ts";

export const describeCost = (costUsd: number): string => (costUsd > 0 ? formatDollars(costUsd) : "Free");

/** A model whose price isn't known was counted like the dearest one of its maker. */
export function describeModelCost({
  provider,
  model,
  costUsd,
}: Pick<Spending["byModel"][number], "provider" | "model" | "costUsd">): string {
  if (!isPriceUnknown(provider, model)) return describeCost(costUsd);
  // Earlier versions counted it as free.
  if (costUsd === 0) return "Price not known";
  const amount = formatDollars(costUsd);
  return `Price not known, ${amount.startsWith("under") ? amount : `at most ${amount}`}`;
}
