import { projectAgentActionFilter } from "../../action-registry/project-agent-tool-allowlist.ts";
import type { AgentConfiguration } from "../../agent/agents/agent-configuration.ts";
import type { ToolSource } from "../../agent/tools/bridge/create-action-registry-tools.ts";
import { buildToolCatalogIndex } from "../../agent/tools/catalog/build-tool-catalog-index.ts";
import { describeActionsInTurns } from "../../agent/tools/catalog/describe-actions-in-turns.ts";

export interface AgentToolOptions {
  /** Without it, only actions that read are left. */
  readonly writeBridgeAvailable: boolean;
  readonly findAgent: FindAgent;
}

/** Gives the tools to which the user has limited an agent. */
export type FindAgent = (
  agentId: string,
) => Promise<{ readonly config: Pick<AgentConfiguration, "toolIds" | "searchableToolIds"> } | undefined>;

/** Tells which actions an agent may call. Whoever answers in its place may call the same, and nothing for a missing one. */
export async function agentToolPredicate(
  registry: ToolSource,
  agentId: string,
  { writeBridgeAvailable, findAgent }: AgentToolOptions,
): Promise<(actionId: string) => boolean> {
  const agent = await findAgent(agentId);
  if (!agent) return () => false;
  const { toolIds, searchableToolIds } = agent.config;
  await describeActionsInTurns(registry);
  const actionIdFilter = projectAgentActionFilter(agentId);
  const catalog = buildToolCatalogIndex(registry, { actionIdFilter, toolIds, searchableToolIds });
  return (actionId) => {
    const tool = catalog.getByActionId(actionId);
    return tool !== undefined && (writeBridgeAvailable || tool.sideEffectClass === "read");
  };
}
