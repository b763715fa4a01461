/** US dollars per token. */
export interface TokenPrices {
  readonly prompt: number;
  readonly completion: number;
  /** For prompt tokens that the provider still had in its cache. */
  readonly cachedPrompt: number;
}

export interface ModelPricing extends TokenPrices {
  /** Replaces the prices of a whole request whose prompt is longer than this. */
  readonly longContext?: TokenPrices & { readonly thresholdInputTokens: number };
}

/**
 * Must stand above the table, as `longContext` reads it while the table is built. `pricesFor` asks
 * for more than this: 272,000 prompt tokens of gpt-5.5 cost $5 per million, and one more makes it
 * $10 for all of them.
 */
export const LONG_CONTEXT_THRESHOLD_TOKENS = 272_000;

/**
 * Each call takes dollars per million tokens, for prompt, completion and cached prompt in that
 * order. Older names don't belong here: `findModelPricing` resolves them before it looks.
 */
export const MODEL_PRICING: Readonly<Record<string, ModelPricing>> = {
  "gpt-5.4-pro": { ...perMillion(30, 180, 30), longContext: longContext(60, 270, 60) },
  "gpt-5.5": { ...perMillion(5, 30, 0.5), longContext: longContext(10, 45, 1) },
  "gpt-5.4": { ...perMillion(2.5, 15, 0.25), longContext: longContext(5, 22.5, 0.5) },
  "gpt-5.4-mini": perMillion(0.75, 4.5, 0.075),
  "gpt-5.2": perMillion(1.75, 14, 0.175),
  "claude-opus-4-6": perMillion(5, 25, 0.5),
  "claude-sonnet-4-6": perMillion(3, 15, 0.3),
  "claude-haiku-4-5-20251001": perMillion(0.25, 1.25, 0.025),
  "gemini-3-pro-preview": perMillion(2, 12, 0.5),
  "gemini-3-flash-preview": perMillion(0.5, 3, 0.125),
  "gemini-2.5-pro": perMillion(1.25, 10, 0.3125),
  "gemini-2.5-flash": perMillion(0.35, 1.05, 0.0875),
  "gemini-2.5-flash-lite": perMillion(0.1, 0.2, 0.025),
  "grok-4": perMillion(3, 15, 1.5),
  "grok-4.1-fast": perMillion(0.2, 0.5, 0.1),
  "grok-3": perMillion(3, 15, 1.5),
  "grok-3-mini": perMillion(0.3, 0.5, 0.15),
};

function perMillion(prompt: number, completion: number, cachedPrompt: number): TokenPrices {
  return { prompt: prompt / 1e6, completion: completion / 1e6, cachedPrompt: cachedPrompt / 1e6 };
}

/**
 * Takes the same three prices as `perMillion`: 10, 45 and 1 become 0.00001, 0.000045 and 0.000001
 * per token.
 */
function longContext(...prices: Parameters<typeof perMillion>) {
  return { ...perMillion(...prices), thresholdInputTokens: LONG_CONTEXT_THRESHOLD_TOKENS };
}
