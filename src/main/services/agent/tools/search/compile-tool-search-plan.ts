/*
 * Turns the tools of a run, and what its model has found so far, into the plan for one call. The
 * number of tools that have a catalog entry goes into the choice of a strategy, and the strategy
 * settles how they are split into eager, loaded and deferred ones. From these shares come the
 * tools sent to the model, the names it may call and a summary in numbers. Nothing is kept between
 * calls: what was found earlier has to be passed in again as runtimeState.
 */
import type { ToolSet } from "ai";
import type { ToolCatalogEntry } from "../catalog/tool-catalog-entry.ts";
import type { ToolCatalogIndex } from "../catalog/tool-catalog-index.ts";
import { decideToolSearchStrategy, type ToolSearchDecision } from "./decide-tool-search-strategy.ts";
import { describeOpenAINamespaces } from "./describe-openai-namespaces.ts";
import type { ProviderToolCallPlan, ToolsByName } from "./provider-tool-call-plan.ts";
import { selectEagerTools } from "./select-eager-tools.ts";
import type { ToolSearchAdapters } from "./tool-search-adapters.ts";
import type { ToolSearchCapability } from "./tool-search-capability.ts";
import type { ToolSearchStrategyConfig } from "./tool-search-strategy-config.ts";
import { PORTABLE_TOOL_SEARCH, TOOL_SEARCH_TOOL_NAME } from "./tool-search-tool.ts";

export interface ToolSearchPlanInput {
  /** All the run's tools by the names that models know. */
  readonly resolvedTools: ToolsByName;
  /**
   * Without a catalog nothing can be deferred, and all of resolvedTools are shown as legacy tools.
   */
  readonly toolCatalog?: ToolCatalogIndex | undefined;
  readonly provider: string;
  readonly modelId: string;
  readonly strategyConfig?: Partial<ToolSearchStrategyConfig> | undefined;
  readonly providerCapability: ToolSearchCapability;
  /**
   * In the order in which they were found. Ids without an eligible entry are passed over.
   */
  readonly runtimeState: { readonly loadedActionIds: readonly string[] };
  readonly providerAdapters?: ToolSearchAdapters;
}

type Shares = Pick<ProviderToolCallPlan, "eagerCatalog" | "deferredCatalog" | "loadedCatalog">;

/** Decides for one call of a model which tools it sees at once, and which it has to look for. */
export function compileToolSearchPlan(input: ToolSearchPlanInput): ProviderToolCallPlan {
  const { resolvedTools, toolCatalog, provider, modelId, strategyConfig, providerCapability } = input;
  // An entry without a tool behind it is left out, so that no plan offers what cannot run.
  const eligible = toolCatalog?.entries.filter(({ providerName }) => providerName in resolvedTools) ?? [];
  const decision = decideToolSearchStrategy({
    provider,
    modelId,
    config: strategyConfig,
    capability: providerCapability,
    eligibleToolCount: eligible.length,
    searchableToolCount: eligible.filter(({ searchable }) => searchable).length,
  });
  // Where all is shown, tools found earlier need no share of their own, and loadedCatalog stays
  // empty.
  const showsAll = !toolCatalog || decision.strategy === "all-eager";
  const shares = showsAll
    ? { eagerCatalog: eligible, deferredCatalog: [], loadedCatalog: [] }
    : share(eligible, decision, input.runtimeState.loadedActionIds);

  const eligibleNames = new Set(namesOf(eligible));
  // Tools that no eligible entry stands for, such as the agent's own. A search could not find
  // them, so they are visible in each plan.
  const legacyToolNames = Object.keys(resolvedTools).filter((name) => !eligibleNames.has(name));
  const visibleNames = [...namesOf([...shares.eagerCatalog, ...shares.loadedCatalog]), ...legacyToolNames];
  // Take four tools, two eager and two deferred: with a native search the model may call all four,
  // with the portable one just the first two until the others are loaded.
  const executableToolNames = isNative(decision)
    ? [...visibleNames, ...namesOf(shares.deferredCatalog)].toSorted()
    : visibleNames.toSorted();
  const modelTools = {
    ...pick(resolvedTools, visibleNames),
    ...(toolCatalog && !showsAll && makeSearchable(input, decision, toolCatalog, shares.deferredCatalog)),
  };
  const plan = {
    strategy: decision.strategy,
    decision,
    modelTools,
    ...shares,
    legacyToolNames,
    executableToolNames,
    executableTools: pick(resolvedTools, executableToolNames),
    eligibleCatalog: eligible,
    loadedActionIds: shares.loadedCatalog.map(({ actionId }) => actionId),
    providerNameToActionId: new Map(eligible.map((entry) => [entry.providerName, entry.actionId])),
    actionIdToProviderName: new Map(eligible.map((entry) => [entry.actionId, entry.providerName])),
    metaToolNames: showsAll ? [] : [TOOL_SEARCH_TOOL_NAME],
    visibleToolNames: Object.keys(modelTools).toSorted(),
    openaiNamespaces: describeOpenAINamespaces(eligible),
    catalog: toolCatalog,
  };
  return { ...plan, summary: summarize(plan) };
}

function share(
  eligible: readonly ToolCatalogEntry[],
  { config }: ToolSearchDecision,
  loadedActionIds: readonly string[],
): Shares {
  // The set drops ids that were found twice and keeps the order of their first mention.
  const loadedIds = new Set(loadedActionIds);
  const byId = new Map(eligible.map((entry) => [entry.actionId, entry]));
  const loadedCatalog = [...loadedIds]
    .map((actionId) => byId.get(actionId))
    .filter((entry) => entry !== undefined);
  const eagerCatalog = selectEagerTools(eligible, config.eagerToolCount, loadedIds);
  const shown = new Set([...eagerCatalog, ...loadedCatalog]);
  // What is already shown has to stay out, or makeSearchable would replace the plain tool with one
  // marked as deferred. Entries that are not searchable are not deferred either, even if they are
  // not shown.
  const deferredCatalog = eligible.filter((entry) => entry.searchable && !shown.has(entry));
  return { eagerCatalog, deferredCatalog, loadedCatalog };
}

/** The provider then lets its model call what it has found without asking us. */
function isNative({ strategy }: ToolSearchDecision): boolean {
  return strategy !== "all-eager" && strategy !== "portable-local";
}

/** The tool that searches and, where the provider does that itself, the tools that it searches. */
function makeSearchable(
  { resolvedTools, providerAdapters: { openai, anthropic } = {} }: ToolSearchPlanInput,
  { strategy, config }: ToolSearchDecision,
  catalog: ToolCatalogIndex,
  deferredCatalog: readonly ToolCatalogEntry[],
): ToolSet {
  // The deferred tools are not sent along here. The model learns of one by searching and gets it
  // in a later plan, once its id is among the loaded ones.
  if (strategy === "portable-local") return { [TOOL_SEARCH_TOOL_NAME]: PORTABLE_TOOL_SEARCH };
  const { localSearchLimit } = config;
  // "all-eager" does not get this far, so what is neither portable nor OpenAI's uses the search of
  // Anthropic.
  const isOpenAI = strategy === "openai-hosted" || strategy === "openai-client";
  const search = isOpenAI
    ? openai?.createToolSearchTool({ strategy, catalog, deferredCatalog, localSearchLimit })
    : anthropic?.createToolSearchTool(config.anthropicMode);
  const options = isOpenAI ? openai?.deferredToolProviderOptions() : { anthropic: { deferLoading: true } };
  // The tools are copied before they get the mark for deferring. Those of the run stay as they
  // are, for a later plan that shows them at once.
  const deferred = Object.entries(pick(resolvedTools, namesOf(deferredCatalog)));
  return {
    ...(search && { [TOOL_SEARCH_TOOL_NAME]: search }),
    ...Object.fromEntries(
      deferred.map(([name, tool]) => [
        name,
        { ...tool, providerOptions: { ...tool.providerOptions, ...options } } as ToolSet[string],
      ]),
    ),
  };
}

function summarize(plan: Omit<ProviderToolCallPlan, "summary">): ProviderToolCallPlan["summary"] {
  const { strategy, decision, catalog, metaToolNames } = plan;
  // Without a catalog the counts fall back to the number of eligible tools, which is then 0.
  const { availabilityCounts: counts, availabilityContext } = catalog ?? {};
  const eligibleCount = plan.eligibleCatalog.length;
  return {
    strategy,
    fallbackReason: decision.fallbackReason,
    eligibleCount,
    metaToolNames,
    eagerCount: plan.eagerCatalog.length,
    deferredCount: plan.deferredCatalog.length,
    loadedCount: plan.loadedCatalog.length,
    executableCount: plan.executableToolNames.length,
    visibleCount: plan.visibleToolNames.length,
    globalCount: counts?.globalCount ?? eligibleCount,
    agentVisibleCount: counts?.agentVisibleCount ?? eligibleCount,
    configFilteredCount: counts?.configFilteredCount ?? 0,
    availabilityContext,
    availabilityCounts: counts,
  };
}

function namesOf(entries: readonly ToolCatalogEntry[]): string[] {
  return entries.map(({ providerName }) => providerName);
}

function pick(tools: ToolsByName, names: readonly string[]): ToolSet {
  return Object.fromEntries(
    names.flatMap((name) => {
      // A name without a tool is dropped instead of leaving an undefined entry, and the result
      // keeps the order of the names.
      const tool = tools[name];
      return tool ? [[name, tool]] : [];
    }),
  );
}
