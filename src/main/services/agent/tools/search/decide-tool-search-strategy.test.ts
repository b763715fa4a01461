import { expect, it } from "vitest";
import { decideToolSearchStrategy } from "./decide-tool-search-strategy.ts";
import { resolveToolSearchCapability } from "./tool-search-capability.ts";
import type { ToolSearchStrategyConfig } from "./tool-search-strategy-config.ts";

const SEARCHING_SDK = { responsesModelPathAvailable: true, toolSearchAvailable: true };
const OLD_SDK = { responsesModelPathAvailable: true, toolSearchAvailable: false };
const RESPONSES = { openaiSdkSupport: SEARCHING_SDK, openaiResponsesModelActive: true };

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
  const model = { provider, modelId: "model-1", ...run };
  const decision = decideToolSearchStrategy({
    ...{ eligibleToolCount: 50, searchableToolCount: 40, config },
    ...model,
    capability: resolveToolSearchCapability(model),
  });
  expect(decision.strategy).toBe(strategy);
  expect(decision.fallbackReason).toBe(fallbackReason);
  expect(decision.requiresResponsesModel).toBe(provider === "openai");
});
