/*
 * Puts together the tools for one run of an agent. A single filter decides which of the
 * application's actions this agent is offered; the catalog is built with it, and only actions that
 * the catalog holds become tools of the run. The agent's own tools join them, and it is settled
 * whether the provider can search by itself. All of it goes into RunTools, which makes a plan from
 * it for each call of the model.
 */
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { isOfferedToAgent } from "../../action-registry/is-offered-to-agent.ts";
import {
  PROJECT_AGENT_TOOL_ALLOWLIST_SET,
  projectAgentActionFilter,
} from "../../action-registry/project-agent-tool-allowlist.ts";
import type { ResolvedAgent } from "../agents/resolved-agent.ts";
import { createActionRegistryTools, type ToolSource } from "./bridge/create-action-registry-tools.ts";
import { buildToolCatalogIndex } from "./catalog/build-tool-catalog-index.ts";
import { describeActionsInTurns } from "./catalog/describe-actions-in-turns.ts";
import { RunTools } from "./run-tools.ts";
import { loadToolSearchAdapters, type ToolSearchAdapters } from "./search/tool-search-adapters.ts";
import { resolveToolSearchCapability, type ToolSearchCapability } from "./search/tool-search-capability.ts";
import {
  normalizeToolSearchConfig,
  type ToolSearchStrategyConfig,
} from "./search/tool-search-strategy-config.ts";
import { toModelTools } from "./to-model-tools.ts";

export interface RunToolsRequest {
  readonly agent: Pick<ResolvedAgent, "tools" | "searchableTools"> & {
    readonly config: Pick<ResolvedAgent["config"], "toolIds" | "searchableToolIds">;
  };
  /** The agent's, with the vault and the datastores of this run. */
  readonly context: ExecutionContext;
  readonly runExecutionId?: string;
  /** Such as "openai". */
  readonly provider: string;
  readonly modelId: string;
  /** Whether the run has a model of OpenAI's newer interface that can search for tools. */
  readonly openaiResponsesModelActive?: boolean;
  readonly toolSearch?: Partial<ToolSearchStrategyConfig>;
}

/** Gathers all that the model of one run may call: the application's actions and the agent's own tools. */
export async function prepareRunTools(registry: ToolSource, request: RunToolsRequest): Promise<RunTools> {
  const { agent, context, runExecutionId, provider, modelId } = request;
  const { toolIds, searchableToolIds } = agent.config;
  const agentId = context.actorId;
  // Even an empty scope counts as a limit; only undefined means none.
  const isLimited = context.capabilities.data.datastoreScope !== undefined;
  // The catalog and the tools share this filter, so that both go by the same rule.
  const actionIdFilter = isOfferedToAgent(registry, { agentId, isLimited });
  const strategyConfig = normalizeToolSearchConfig(request.toolSearch);
  await describeActionsInTurns(registry);
  const toolCatalog = buildToolCatalogIndex(registry, {
    actionIdFilter,
    toolIds,
    searchableToolIds,
    availabilityContext: {
      agentId,
      provider,
      privacyMode: strategyConfig.privacyMode,
      toolIds,
      searchableToolIds,
      actionIdAllowlist: projectAgentActionFilter(agentId) && [...PROJECT_AGENT_TOOL_ALLOWLIST_SET],
    },
  });
  const actionTools = createActionRegistryTools(registry, context, {
    runExecutionId,
    actionIdFilter,
    hasTool: toolCatalog.hasTool,
  });
  // The catalog is stricter than the filter, as it also weighs the agent's choice of ids and skips
  // names that collide. An action left in without an entry would count as a legacy tool, which
  // plans show without a search.
  const available = Object.entries(actionTools).filter(([name]) => toolCatalog.getByProviderName(name));
  // Where both have the same key, the one from tools wins.
  const ownTools = Object.values({ ...agent.searchableTools, ...agent.tools });
  const providerAdapters = await loadToolSearchAdapters(provider);
  // The actions are spread last and so win over an own tool of the same name.
  return new RunTools({
    resolvedTools: { ...toModelTools(ownTools, context, runExecutionId), ...Object.fromEntries(available) },
    toolCatalog,
    provider,
    modelId,
    strategyConfig,
    providerAdapters,
    providerCapability: resolveCapability(request, providerAdapters),
  });
}

function resolveCapability(
  { provider, modelId, openaiResponsesModelActive }: RunToolsRequest,
  { openaiSdkSupport, anthropic }: ToolSearchAdapters,
): ToolSearchCapability {
  const model = { provider, modelId, openaiSdkSupport, openaiResponsesModelActive };
  // Without an adapter for Anthropic the check below gives undefined and the capability stays as
  // it is; only a plain false turns searching off.
  const capability = resolveToolSearchCapability(model);
  // Its provider would refuse the whole call.
  return anthropic?.canSearch(modelId) === false ? { ...capability, supportsToolSearch: false } : capability;
}
