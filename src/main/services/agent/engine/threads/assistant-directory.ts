/*
 * Answers which providers, agents and workflows there are by asking the registries anew at each
 * call; nothing is cached here. The three getters do their reading inside #orNothing, so a
 * registry that throws ends as a log entry and an empty list, and callers can't tell that from
 * having none. Agents also pass isAtHand, which decides by the agent's id alone, without looking
 * at the rest of its row.
 */
import type { AgentProviders } from "../../../../../../shared/agent/agent-providers.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { parseProjectAgentId, toProjectAgentId } from "../../../../database/context/project-agent-id.ts";
import { toVaultId } from "../../../../database/vault-names.ts";
import type { AgentRegistry, AgentSummary } from "../../agents/agent-registry.ts";
import type { WorkflowRegistry } from "../../workflows/workflow-registry.ts";

export interface AssistantDirectoryParts {
  readonly registry: Pick<AgentRegistry, "getProviderManager" | "getAgents">;
  readonly workflows: Pick<WorkflowRegistry, "list" | "get">;
}

type ListedAgent = Pick<AgentSummary, "id" | "name" | "isDefault" | "executionTarget"> &
  Partial<Pick<AgentSummary, "description" | "icon" | "projectId">>;

export interface ListedAgents {
  readonly agents: readonly ListedAgent[];
  readonly defaultAgent?: ListedAgent | undefined;
}

export interface ListedWorkflow {
  readonly id: string;
  readonly name: string;
  readonly description?: string;
}

/** Tells which models, agents and workflows the assistant has at hand. */
export class AssistantDirectory {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine");
  readonly #parts: AssistantDirectoryParts;

  constructor(parts: AssistantDirectoryParts) {
    this.#parts = parts;
  }

  getProviders(includeModels = true): AgentProviders {
    return this.#orNothing("Failed to get providers", { providers: [] }, () => {
      const providers = this.#parts.registry.getProviderManager();
      const availability = providers.getProviderAvailability();
      // Worked out from the same availability that is listed below, so the isDefault flags and
      // defaultProvider can't come from two different states.
      const defaultProvider = providers.getDefaultProviderForAvailability(availability);
      // The models are taken out of a provider before it is spread, so without includeModels none
      // of them slip through. With it, models holds the bare ids and modelInfo the whole entries.
      return {
        providers: [...availability.values()].map(({ models, ...provider }) => ({
          ...provider,
          isDefault: provider.id === defaultProvider,
          ...(includeModels && { models: models.map(({ id }) => id), modelInfo: models }),
        })),
        ...(defaultProvider !== undefined && { defaultProvider }),
      };
    });
  }

  /** Those of other vaults' projects are left out, and for a project all but its own. */
  getAgents(includeDetails = false, vaultId?: string, projectId?: string): ListedAgents {
    return this.#orNothing<ListedAgents>("Failed to get agents", { agents: [] }, () => {
      const found = this.#parts.registry.getAgents().filter(({ id }) => isAtHand(id, vaultId, projectId));
      // The project's id counts as a detail too: it is pulled out of the rest here and comes back
      // only with includeDetails.
      const agents = found.map(({ description, icon, projectId: project, ...agent }) => ({
        ...agent,
        ...(includeDetails && { description, icon, projectId: project }),
      }));
      // Looked for among the agents that passed the filter, so it is undefined when the default
      // agent itself was left out, as can happen when a project is given.
      return { agents, defaultAgent: agents.find(({ isDefault }) => isDefault) };
    });
  }

  getWorkflows(includeDetails = false): { readonly workflows: readonly ListedWorkflow[] } {
    return this.#orNothing("Failed to get workflows", { workflows: [] }, () => {
      const { workflows } = this.#parts;
      return {
        workflows: workflows
          .list()
          .map((id) => ({
            id,
            name: workflows.get(id)?.id || id,
            ...(includeDetails && { description: `Pipeline: ${id}` }),
          })),
      };
    });
  }

  /**
   * Works for synchronous reads only: a promise that rejects later would get past this catch. The
   * callers build a new empty result for each call, so no two of them share one.
   */
  #orNothing<Result>(complaint: string, nothing: Result, read: () => Result): Result {
    try {
      return read();
    } catch (error) {
      this.#logger.error(complaint, { error });
      return nothing;
    }
  }
}

/**
 * Without a vault every agent passes, even if a project is given. With both, only the one agent
 * passes whose id is built from them, the project "7" being turned into the number 7 first. With a
 * vault alone, agents whose id names no project pass as well.
 */
function isAtHand(agentId: string, vaultId?: string, projectId?: string): boolean {
  if (!vaultId) return true;
  if (projectId) return agentId === toProjectAgentId(vaultId, Number(projectId));
  const project = parseProjectAgentId(agentId);
  return !project || project.vaultId === toVaultId(vaultId);
}
