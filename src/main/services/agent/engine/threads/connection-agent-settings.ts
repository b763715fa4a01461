import {
  parseConnectionAgentId,
  toConnectionAgentId,
} from "../../../../database/context/connection-agent-id.ts";
import type { AgentRegistry } from "../../agents/agent-registry.ts";
import type { ActionPolicies, AgentRow } from "../../agents/agent-row.ts";
import type { AgentStorage } from "../../agents/agent-storage.ts";

/** Null stands for what the default agent has, and for the actions' own defaults. */
interface OwnSettings {
  readonly model: string | null;
  readonly instructions: string | null;
  readonly actionPolicies: ActionPolicies | null;
}

export type ConnectionAgentConfigPatch = Partial<OwnSettings>;

export interface ConnectionAgentConfig {
  readonly explicit: OwnSettings;
  readonly resolved: Pick<OwnSettings, "model" | "instructions">;
}

export interface ConnectionAgentSettingsParts {
  readonly registry: Pick<AgentRegistry, "getOrCreateConnectionAgent" | "refreshAgent">;
  readonly storage: Pick<AgentStorage, "getAgent" | "updateAgent">;
}

/** How the agent works that answers for a vault whoever reaches it from outside. */
export class ConnectionAgentSettings {
  readonly #parts: ConnectionAgentSettingsParts;

  constructor(parts: ConnectionAgentSettingsParts) {
    this.#parts = parts;
  }

  async getConnectionAgentConfig(vaultId: string): Promise<ConnectionAgentConfig> {
    const { registry, storage } = this.#parts;
    // The row comes with the agent.
    const { config } = await registry.getOrCreateConnectionAgent({ vaultId });
    const row = await storage.getAgent(toConnectionAgentId(vaultId));
    return {
      explicit: {
        model: row?.model ?? null,
        instructions: row?.instructions ?? null,
        actionPolicies: row?.action_policies ?? null,
      },
      resolved: { model: config.model || null, instructions: config.instructions || null },
    };
  }

  /** Changes only what the patch names. Nothing happens for an agent of another kind. */
  async setConnectionAgentConfig(agentId: string, patch: ConnectionAgentConfigPatch): Promise<void> {
    const { registry, storage } = this.#parts;
    const connection = parseConnectionAgentId(agentId);
    const { model, instructions, actionPolicies } = patch;
    const changes: Partial<AgentRow> = {
      ...(model !== undefined && { model }),
      ...(instructions !== undefined && { instructions }),
      ...(actionPolicies !== undefined && { action_policies: actionPolicies }),
    };
    if (!connection || Object.keys(changes).length === 0) return;
    await storage.updateAgent(agentId, changes);
    await registry.refreshAgent(agentId);
    await registry.getOrCreateConnectionAgent(connection);
  }
}
