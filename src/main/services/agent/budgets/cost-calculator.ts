import type { ModelInfo } from "../../../../../shared/models/model-info.ts";
import {
  findModelPricing,
  type PricedTokens,
  priceRequest,
} from "../../../../../shared/models/price-request.ts";
import { getStaticModelInfo } from "../../../../../shared/models/static-models.ts";

export interface PricedCall {
  readonly model: string;
  readonly usage: Pick<PricedTokens, "promptTokens" | "completionTokens">;
  /** How many of the prompt tokens the provider still had in its cache. */
  readonly cachedTokens?: number;
}

export type PricedModel = Pick<ModelInfo, "id" | "provider" | "local"> &
  Partial<Pick<ModelInfo, "inputCost" | "outputCost">>;

/** What a call has cost, in US dollars. */
export function calculateCost({ model, usage, cachedTokens = 0 }: PricedCall): number {
  const pricing = findModelPricing(model);
  if (pricing) return priceRequest(pricing, { ...usage, cachedTokens });
  console.warn(`[CostCalculator] No pricing data for model: ${model}`);
  return 0;
}

/** The same for models too that only their provider has a price for, or that cost nothing. */
export function estimateModelCost(
  { id, provider, local, inputCost = 0, outputCost = 0 }: PricedModel,
  { promptTokens, completionTokens, cachedTokens }: PricedTokens,
): number {
  if (!local && getStaticModelInfo(id)?.provider === provider) {
    return calculateCost({ model: id, usage: { promptTokens, completionTokens }, cachedTokens });
  }
  return (inputCost * promptTokens + outputCost * completionTokens) / 1e6;
}
