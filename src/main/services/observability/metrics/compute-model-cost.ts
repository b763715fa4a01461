import { findModelPricing, pricesFor } from "../../../../../shared/models/price-request.ts";

/** In US dollars. */
export interface ModelCost {
  readonly inputCost: number;
  readonly outputCost: number;
  readonly cachedCost: number;
  readonly totalCost: number;
}

/** What one call of a model costs: nothing where no price is known. The cached tokens are among those of the input. */
export function computeModelCost(
  model: string,
  inputTokens: number,
  outputTokens: number,
  cachedTokens = 0,
): ModelCost {
  const pricing = findModelPricing(model);
  const { prompt, completion, cachedPrompt } = pricing
    ? pricesFor(pricing, inputTokens)
    : { prompt: 0, completion: 0, cachedPrompt: 0 };
  const inputCost = Math.max(0, (inputTokens - cachedTokens) * prompt);
  const outputCost = Math.max(0, outputTokens * completion);
  const cachedCost = Math.max(0, cachedTokens * cachedPrompt);
  return { inputCost, outputCost, cachedCost, totalCost: inputCost + outputCost + cachedCost };
}
