const AVAILABILITY_COUNTS = ["globalCount", "agentVisibleCount", "configFilteredCount"] as const;

const DECISION_FACTS = [
  "strategy",
  "fallbackReason",
  "privacyMode",
  "eligibleCount",
  "eagerCount",
  "deferredCount",
  "loadedCount",
  "visibleCount",
  "executableCount",
  ...AVAILABILITY_COUNTS,
  "availabilityAgentId",
  "availabilityProvider",
  "availabilityPrivacyMode",
  "availabilityActionIdAllowlistCount",
  "availabilityConfiguredToolIdCount",
  "availabilityConfiguredSearchableToolIdCount",
] as const;

const RESULT_FACTS = [
  "strategy",
  "mode",
  "queryHash",
  "queryTokenCount",
  "unavailableCount",
  "skippedCount",
  "durationMs",
  "error",
  ...AVAILABILITY_COUNTS,
] as const;

type Facts<Name extends string> = { readonly [Fact in Name]: string | number | null };

/** Which tools a model is shown in a step, and why. */
export interface ToolSearchDecision extends Facts<(typeof DECISION_FACTS)[number]> {
  readonly stepNumber: number;
  readonly model: string;
  readonly provider: string;
  readonly eagerToolNames: readonly string[];
  readonly deferredToolNames: readonly string[];
  readonly loadedToolNames: readonly string[];
  readonly visibleToolNames: readonly string[];
  readonly metaToolNames: readonly string[];
}

/** What a search for tools has found. What was searched for stays out of it. */
export interface ToolSearchResult extends Facts<(typeof RESULT_FACTS)[number]> {
  readonly stepNumber: number;
  readonly toolName: string;
  readonly toolCallId: string;
  readonly selectedToolNames: readonly string[];
  readonly loadedToolNames: readonly string[];
  readonly demotedActionIds: readonly string[];
  readonly demotedToolNames: readonly string[];
}

export function describeToolSearchDecision(decision: ToolSearchDecision): Record<string, unknown> {
  return {
    stepNumber: decision.stepNumber,
    "gen_ai.request.model": decision.model,
    "gen_ai.provider.name": decision.provider,
    ...toAttributes(decision, DECISION_FACTS),
    eagerToolNames: [...decision.eagerToolNames],
    deferredToolNames: [...decision.deferredToolNames],
    loadedToolNames: [...decision.loadedToolNames],
    visibleToolNames: [...decision.visibleToolNames],
    metaToolNames: [...decision.metaToolNames],
  };
}

export function describeToolSearchResult(search: ToolSearchResult): Record<string, unknown> {
  return {
    stepNumber: search.stepNumber,
    "gen_ai.tool.name": search.toolName,
    "gen_ai.tool.call.id": search.toolCallId,
    ...toAttributes(search, RESULT_FACTS),
    "kestrune.tool_search.selected_count": search.selectedToolNames.length,
    "kestrune.tool_search.loaded_count": search.loadedToolNames.length,
    "kestrune.tool_search.demoted_count": search.demotedActionIds.length,
    "kestrune.tool_search.demoted_action_ids": [...search.demotedActionIds],
    "kestrune.tool_search.demoted_tool_names": [...search.demotedToolNames],
    selectedToolNames: [...search.selectedToolNames],
    loadedToolNames: [...search.loadedToolNames],
  };
}

/** "eligibleCount" becomes "kestrune.tool_search.eligible_count". */
function toAttributes<Name extends string>(facts: Facts<Name>, names: readonly Name[]) {
  const attributes = names.map((name) => {
    const words = name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
    return [`kestrune.tool_search.${words}`, facts[name]];
  });
  return Object.fromEntries(attributes);
}
