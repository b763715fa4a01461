import type { Confidence } from "../../../../shared/actions/action-capabilities.ts";
import { MODEL_PRICING } from "../../../../shared/models/model-pricing.ts";
import type { ActionDefinition } from "./action-definition.ts";

export interface ActionCostEstimate {
  readonly expectedUsd: number;
  readonly confidence: Confidence;
}

// Which model will do the work is not known yet, so the dearest one counts.
const PRICES = Object.values(MODEL_PRICING);
const HIGHEST_PROMPT_PRICE = Math.max(...PRICES.map(({ prompt }) => prompt));
const HIGHEST_COMPLETION_PRICE = Math.max(...PRICES.map(({ completion }) => completion));

export function estimateCostForAction({
  estimatedCost,
}: Pick<ActionDefinition, "estimatedCost">): ActionCostEstimate | undefined {
  if (!estimatedCost) return undefined;
  const { expectedInputTokens, expectedOutputTokens, confidence } = estimatedCost;
  const expectedUsd =
    expectedInputTokens * HIGHEST_PROMPT_PRICE + expectedOutputTokens * HIGHEST_COMPLETION_PRICE;
  return { expectedUsd, confidence };
}
