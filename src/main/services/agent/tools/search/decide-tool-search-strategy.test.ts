/*
 * Checks the choice of a search strategy together with the real capability resolver, so a change
 * in either one can fail a row. The first table walks through the reasons for falling back and the
 * strategies of each provider. The second holds the model and library constant and varies only
 * OpenAI's model ids. Both use 50 eligible tools, above the default threshold of 30, so a catalog
 * counts as small only where a row raises that threshold.
 */
import { expect, it } from "vitest";
import { decideToolSearchStrategy } from "./decide-tool-search-strategy.ts";
import { resolveToolSearchCapability } from "./tool-search-capability.ts";
import type { ToolSearchStrategyConfig } from "./tool-search-strategy-config.ts";

const SEARCHING_SDK = { responsesModelPathAvailable: true, toolSearchAvailable: true };
const OLD_SDK = { responsesModelPathAvailable: true, toolSearchAvailable: false };
const RESPONSES = { openaiSdkSupport: SEARCHING_SDK, openaiResponsesModelActive: true };

// Each row gives the provider, settings laid over the defaults, facts of the run, the strategy and
// the reason. A row without a reason expects undefined, so a reason that turns up unasked fails it
// too.
it.each<[string, Partial<ToolSearchStrategyConfig>, object, string, string?]>([
  ["google", { enabled: false }, {}, "all-eager", "disabled"],
  ["google", { activationToolCount: 51 }, {}, "all-eager", "small-catalog"],
  ["google", {}, { searchableToolCount: 0 }, "all-eager", "no-searchable-tools"],
  ["google", {}, {}, "portable-local"],
  ["unknown", {}, {}, "portable-local", "provider-unsupported"],
  ["anthropic", { privacyMode: "local-only" }, {}, "portable-local", "privacy-local-only"],
  ["anthropic", { anthropicNativeEnabled: false }, {}, "portable-local", "native-disabled"],
  ["anthropic", {}, {}, "anthropic-native-bm25"],
  ["openai", {}, { openaiSdkSupport: SEARCHING_SDK }, "portable-local", "responses-model-required"],
  ["openai", {}, { ...RESPONSES, openaiSdkSupport: OLD_SDK }, "portable-local", "sdk-surface-unavailable"],
  ["openai", { privacyMode: "provider-visible-namespaces" }, RESPONSES, "openai-hosted"],
  ["openai", {}, RESPONSES, "openai-client"],
  ["openai", { openaiClientEnabled: false }, RESPONSES, "portable-local", "native-disabled"],
])("%s with %j and %j: %s", (provider, config, run, strategy, fallbackReason) => {
  const model = { provider, modelId: "gpt-5.5", ...run };
  // The model is spread after the counts, so a row's own searchableToolCount of 0 replaces the 40
  // here.
  const decision = decideToolSearchStrategy({
    eligibleToolCount: 50,
    searchableToolCount: 40,
    config,
    ...model,
    capability: resolveToolSearchCapability(model),
  });
  expect(decision.strategy).toBe(strategy);
  expect(decision.fallbackReason).toBe(fallbackReason);
  expect(decision.requiresResponsesModel).toBe(provider === "openai");
});

it.each([
  ["openai-client", ["gpt-5.4", "gpt-5.4-mini", "gpt-5.4-pro", "gpt-5.5", "gpt-5.4-mini-2026-03-17"]],
  [
    "portable-local",
    ["gpt-5.2", "gpt-5-mini", "gpt-5.4-nano", "gpt-5.4-nano-2026-03-17", "gpt-5.5-pro", "gpt-6", "o4-mini"],
  ],
])("OpenAI's models search in the way that each is known to have: %s", (strategy, modelIds) => {
  const strategies = modelIds.map((modelId) => {
    const model = { provider: "openai", modelId, ...RESPONSES };
    const counts = { eligibleToolCount: 50, searchableToolCount: 40 };
    const capability = resolveToolSearchCapability(model);
    return decideToolSearchStrategy({ ...counts, ...model, capability }).strategy;
  });
  // The set folds equal answers into one, so a single model that is answered differently adds a
  // second member and fails the row.
  expect(new Set(strategies)).toEqual(new Set([strategy]));
});
