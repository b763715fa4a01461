import { MODEL_PRICING, type ModelPricing, type TokenPrices } from "./model-pricing.ts";
import { resolveLegacyModelId } from "./static-models.ts";

export interface PricedTokens {
  readonly promptTokens: number;
  readonly completionTokens: number;
  /** How many of the prompt tokens the provider still had in its cache. */
  readonly cachedTokens?: number;
}

/** Undefined for a model without a known price. */
export function findModelPricing(modelId: string): ModelPricing | undefined {
  const id = resolveLegacyModelId(modelId);
  return Object.hasOwn(MODEL_PRICING, id) ? MODEL_PRICING[id] : undefined;
}

/** Long prompts have prices of their own. */
export function pricesFor({ longContext, ...prices }: ModelPricing, promptTokens: number): TokenPrices {
  return longContext && promptTokens > longContext.thresholdInputTokens ? longContext : prices;
}

/** What one request costs, in US dollars. */
export function priceRequest(
  pricing: ModelPricing,
  { promptTokens, completionTokens, cachedTokens = 0 }: PricedTokens,
): number {
  const { prompt, completion, cachedPrompt } = pricesFor(pricing, promptTokens);
  return (
    Math.max(0, promptTokens - cachedTokens) * prompt +
    completionTokens * completion +
    cachedTokens * cachedPrompt
  );
}
