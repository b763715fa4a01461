/*
 * Holds the two model tables against each other, then tries what is built on them: supposed
 * prices, older names, the preferred model and the cost of a request. The expected numbers come
 * from the real tables, so a changed price or a new, dearer model can make a case fail. The tables
 * are only read, so no case depends on another.
 */
import { expect, it } from "vitest";
import type { ProviderType } from "./model-info.ts";
import { MODEL_PRICING } from "./model-pricing.ts";
import { supposeModelInfo } from "./model-table.ts";
import { findModelPricing, priceRequest } from "./price-request.ts";
import { getStaticModelInfo, pickPreferredModel, staticModelsForProvider } from "./static-models.ts";

it("Every model with a price is known, and costs the same in both tables", () => {
  for (const [id, { prompt, completion }] of Object.entries(MODEL_PRICING)) {
    // A model missing from the other table counts as free, which no priced one is, so the
    // comparison fails and shows its id.
    const { inputCost = 0, outputCost = 0 } = getStaticModelInfo(id) ?? {};
    expect([id, inputCost / 1e6, outputCost / 1e6]).toEqual([id, prompt, completion]);
  }
});

// Only ids ending in "-pro", with or without a date, are measured by gpt-5.4-pro; gpt-9 gets the
// prices of gpt-5.5. The local server has no known models, so even gpt-5.5 costs nothing there.
it.each<[ProviderType, string, number, number]>([
  ["openai", "gpt-9", 5, 30],
  ["openai", "gpt-9-pro", 30, 180],
  ["openai", "gpt-5.4-pro-2026-03-05", 30, 180],
  ["google", "gemini-9-flash", 2, 12],
  ["anthropic", "claude-opus-9", 5, 25],
  ["local-server", "qwen-pro", 0, 0],
  ["local-server", "gpt-5.5", 0, 0],
])("Of %s, %s counts like the dearest model that can be compared", (provider, id, inputCost, outputCost) => {
  expect(supposeModelInfo(provider, id)).toMatchObject({ inputCost, outputCost });
});

it("Older names stand for current models", () => {
  expect(getStaticModelInfo("gemini-3-flash")?.id).toBe("gemini-3-flash-preview");
  expect(findModelPricing("gemini-3-flash")).toBe(MODEL_PRICING["gemini-3-flash-preview"]);
  const google = staticModelsForProvider("google");
  expect(google.slice(-2).map(({ id, displayName }) => [id, displayName])).toEqual([
    ["gemini-3-pro", "Gemini 3 Pro (Legacy ID)"],
    ["gemini-3-flash", "Gemini 3 Flash (Legacy ID)"],
  ]);
  expect(staticModelsForProvider("openai").some(({ displayName }) => displayName.includes("Legacy"))).toBe(
    false,
  );
});

// The order of preference beats that of the list; without a match, the first model wins.
it.each<[ProviderType, string[], string | undefined]>([
  ["openai", ["gpt-5.2", "gpt-5.4-mini"], "gpt-5.4-mini"],
  ["openai", ["gpt-9"], "gpt-9"],
  ["xai", ["grok-3", "grok-4"], "grok-3"],
  ["xai", [], undefined],
])("Of the %s models %j it prefers %s", (provider, ids, preferred) => {
  expect(
    pickPreferredModel(
      ids.map((id) => ({ id })),
      provider,
    ),
  ).toBe(preferred);
});

// Per million, the first is 300,000 × $10 + 1,000 × $45, the last 100,000 × $5 + 1,000 × $30 +
// 100,000 × $0.50.
it.each([
  ["a long prompt", { promptTokens: 300_000, completionTokens: 1000 }, 3.045],
  ["a prompt as long as the limit", { promptTokens: 272_000, completionTokens: 0 }, 1.36],
  ["cached tokens", { promptTokens: 200_000, completionTokens: 1000, cachedTokens: 100_000 }, 0.58],
])("It prices %s", (_, tokens, dollars) => {
  expect(priceRequest(MODEL_PRICING["gpt-5.5"]!, tokens)).toBeCloseTo(dollars, 9);
});
