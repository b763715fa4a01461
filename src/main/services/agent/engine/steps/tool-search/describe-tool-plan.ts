/*
 * Flattens the plan of a step into one telemetry record: the decision for a strategy, the counts
 * from the summary and the names of the tools in each group. Nothing is counted anew except the
 * lists of the availability context, so the counts are as right as the plan's summary.
 */
import type { ToolSearchDecision } from "../../../events/tool-search-attributes.ts";
import type { ToolCatalogEntry } from "../../../tools/catalog/tool-catalog-entry.ts";
import type { ProviderToolCallPlan } from "../../../tools/search/provider-tool-call-plan.ts";

/** Which tools the model sees in a step, for the record. */
export function describeToolPlan(plan: ProviderToolCallPlan, stepNumber: number): ToolSearchDecision {
  const { decision, summary, visibleToolNames, metaToolNames } = plan;
  // The context can be absent. Its fields are then null, which differs from 0: an allowlist that
  // is there but empty counts 0, a missing one null.
  const { availabilityContext: context } = summary;
  return {
    stepNumber,
    model: decision.modelId,
    provider: decision.provider,
    strategy: plan.strategy,
    fallbackReason: decision.fallbackReason ?? null,
    privacyMode: decision.config.privacyMode,
    eligibleCount: summary.eligibleCount,
    eagerCount: summary.eagerCount,
    deferredCount: summary.deferredCount,
    loadedCount: summary.loadedCount,
    visibleCount: summary.visibleCount,
    executableCount: summary.executableCount,
    globalCount: summary.globalCount,
    agentVisibleCount: summary.agentVisibleCount,
    configFilteredCount: summary.configFilteredCount,
    availabilityAgentId: context?.agentId ?? null,
    availabilityProvider: context?.provider ?? null,
    availabilityPrivacyMode: context?.privacyMode ?? null,
    availabilityActionIdAllowlistCount: context?.actionIdAllowlist?.length ?? null,
    availabilityConfiguredToolIdCount: context?.toolIds.length ?? null,
    availabilityConfiguredSearchableToolIdCount: context?.searchableToolIds.length ?? null,
    eagerToolNames: namesOf(plan.eagerCatalog),
    deferredToolNames: namesOf(plan.deferredCatalog),
    loadedToolNames: namesOf(plan.loadedCatalog),
    visibleToolNames,
    metaToolNames,
  };
}

/**
 * Gives the names under which the provider knows the tools, not the ids of their actions, in the
 * order of the catalog.
 */
function namesOf(entries: readonly ToolCatalogEntry[]): string[] {
  return entries.map(({ providerName }) => providerName);
}
