/*
 * Decides how a model reaches the tools it isn't shown: it sees them all, searches through
 * Kestrune's own tool, or uses its provider's search. The settings are normalized first, then
 * general checks run before those of the provider, and the first that applies settles the strategy
 * and its reason. The result also carries the settings, capability and counts behind the choice.
 * Nothing here keeps state or calls a provider.
 */
import type { ToolSearchCapability } from "./tool-search-capability.ts";
import { normalizeToolSearchConfig, type ToolSearchStrategyConfig } from "./tool-search-strategy-config.ts";

export type ToolSearchStrategy =
  | "all-eager"
  | "portable-local"
  | "anthropic-native-bm25"
  | "anthropic-native-regex"
  | "openai-hosted"
  | "openai-client";

export type ToolSearchFallbackReason =
  | "disabled"
  | "small-catalog"
  | "no-searchable-tools"
  | "privacy-local-only"
  | "native-disabled"
  | "sdk-surface-unavailable"
  | "provider-unsupported"
  | "responses-model-required";

/** How a model gets to the tools that it doesn't see, and why not in the way that was asked for. */
export interface ToolSearchDecision {
  readonly provider: string;
  readonly modelId: string;
  /**
   * The settings after normalizing, with defaults filled in and counts rounded down, not the
   * partial ones that came in.
   */
  readonly config: ToolSearchStrategyConfig;
  readonly capability: ToolSearchCapability;
  readonly strategy: ToolSearchStrategy;
  /**
   * Absent when the strategy is the regular one for the provider, which for providers other than
   * Anthropic and OpenAI is the portable search.
   */
  readonly fallbackReason?: ToolSearchFallbackReason;
  /**
   * Follows from the provider alone, so it is true for OpenAI even when the strategy is
   * portable-local or all-eager.
   */
  readonly requiresResponsesModel: boolean;
  readonly diagnostics: {
    readonly eligibleToolCount: number;
    readonly searchableToolCount: number;
    readonly activationToolCount: number;
    readonly sdkSurfaceAvailable: boolean;
    readonly privacyMode: string;
  };
}

export interface DecisionInput {
  readonly provider: string;
  readonly modelId: string;
  readonly eligibleToolCount: number;
  readonly searchableToolCount: number;
  readonly config?: Partial<ToolSearchStrategyConfig> | undefined;
  readonly capability: ToolSearchCapability;
}

type Choice = Pick<ToolSearchDecision, "strategy" | "fallbackReason">;

export function decideToolSearchStrategy(input: DecisionInput): ToolSearchDecision {
  const { provider, modelId, eligibleToolCount, searchableToolCount, capability } = input;
  const config = normalizeToolSearchConfig(input.config);
  const { activationToolCount, privacyMode } = config;
  const { sdkSurfaceAvailable } = capability;
  return {
    provider,
    modelId,
    config,
    capability,
    ...choose(input, config),
    requiresResponsesModel: provider === "openai",
    diagnostics: {
      eligibleToolCount,
      searchableToolCount,
      activationToolCount,
      sdkSurfaceAvailable,
      privacyMode,
    },
  };
}

/**
 * The order decides which reason is reported when several apply. Disabled search with an empty
 * catalog, for example, reports "disabled".
 */
function choose(
  { provider, eligibleToolCount, searchableToolCount, capability }: DecisionInput,
  config: ToolSearchStrategyConfig,
): Choice {
  if (!config.enabled) return showAll("disabled");
  // The threshold itself already counts as large enough: with 30 set, 29 tools are all shown and
  // 30 go on to the next checks.
  if (eligibleToolCount < config.activationToolCount) return showAll("small-catalog");
  if (searchableToolCount === 0) return showAll("no-searchable-tools");
  // Comes before the provider checks, so with this setting no provider's own search can be chosen,
  // whatever its capability says.
  if (config.privacyMode === "local-only") return searchHere("privacy-local-only");
  if (provider === "anthropic") return chooseForAnthropic(config, capability);
  if (provider === "openai") return chooseForOpenAI(config, capability);
  const canSearch = capability.supportsToolSearch && capability.toolSearchModes.includes("portable");
  // Both outcomes search locally and differ only in the reason. The provider "unknown" supports no
  // search by its capability and so gets one.
  return canSearch ? { strategy: "portable-local" } : searchHere("provider-unsupported");
}

function chooseForAnthropic(
  { anthropicNativeEnabled, anthropicMode: mode }: ToolSearchStrategyConfig,
  capability: ToolSearchCapability,
): Choice {
  if (!anthropicNativeEnabled) return searchHere("native-disabled");
  if (!capability.sdkSurfaceAvailable) return searchHere("sdk-surface-unavailable");
  const { supportsToolSearch, supportsDeferredFunctionTools, toolSearchModes } = capability;
  if (!supportsToolSearch || !supportsDeferredFunctionTools || !toolSearchModes.includes(mode)) {
    return searchHere("provider-unsupported");
  }
  return { strategy: mode === "regex" ? "anthropic-native-regex" : "anthropic-native-bm25" };
}

function chooseForOpenAI(
  { privacyMode, openaiHostedEnabled, openaiClientEnabled }: ToolSearchStrategyConfig,
  capability: ToolSearchCapability,
): Choice {
  const { toolSearchModes, sdkSurfaceAvailable } = capability;
  // The library must have the interface and this run must use it. A flag left undefined counts as
  // no.
  if (!capability.responsesModelPathAvailable || !capability.responsesModelPathActive) {
    return searchHere("responses-model-required");
  }
  // Asked before the model's own support, so an old library is reported as such even for a model
  // that couldn't search anyway.
  if (!sdkSurfaceAvailable) return searchHere("sdk-surface-unavailable");
  if (!capability.supportsToolSearch) return searchHere("provider-unsupported");
  const mayBeHosted = privacyMode === "provider-visible-namespaces" && openaiHostedEnabled;
  if (mayBeHosted && toolSearchModes.includes("hosted")) return { strategy: "openai-hosted" };
  // Also reached when hosted search was allowed by privacy but is switched off or not among the
  // modes, so client search is the second choice before the local one.
  if (openaiClientEnabled && toolSearchModes.includes("client")) return { strategy: "openai-client" };
  // With the default privacy mode, switching off client search is enough to end here, even while
  // hosted search stays enabled.
  return searchHere("native-disabled");
}

function showAll(fallbackReason: ToolSearchFallbackReason): Choice {
  return { strategy: "all-eager", fallbackReason };
}

function searchHere(fallbackReason: ToolSearchFallbackReason): Choice {
  return { strategy: "portable-local", fallbackReason };
}
