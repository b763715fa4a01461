import type { AgentConfigPatch, ProjectAgentConfig } from "../../../../../shared/projects/project-record.ts";
import type { AutonomyMemory } from "../../../database/context/autonomy-memory.ts";
import { DEFAULT_AGENT_ID } from "../../agent/agents/agent-configuration.ts";
import type { AgentRow } from "../../agent/agents/agent-row.ts";
import type { AgentStorage } from "../../agent/agents/agent-storage.ts";

export function nameProjectAgent(projectName: string): string {
  return `Project Agent · ${projectName}`;
}

/** Undefined for an unknown agent. */
export async function readAgentConfig(
  storage: AgentStorage,
  agentId: string,
): Promise<ProjectAgentConfig | undefined> {
  const row = await storage.getProjectAgent(agentId);
  if (!row) return undefined;
  const inherited = (await storage.getAgent(DEFAULT_AGENT_ID))?.model ?? null;
  return { explicit: toAgentModel(row.model), resolved: toAgentModel(row.model ?? inherited) };
}

/** Only what the patch changes. */
export function toAgentColumns({ model, toolAutonomy }: AgentConfigPatch): Partial<AgentRow> {
  return {
    ...(model !== undefined && { model }),
    ...(toolAutonomy !== undefined && { autonomy_memory: toAutonomyText(toolAutonomy ?? []) }),
  };
}

function toAutonomyText(grants: NonNullable<AgentConfigPatch["toolAutonomy"]>): string | null {
  if (grants.length === 0) return null;
  const grantedAt = Date.now();
  const memory: AutonomyMemory = Object.fromEntries(
    grants.map(({ toolId, sideEffectClass }) => [toolId, { sideEffectClass, grantedAt }]),
  );
  return JSON.stringify(memory);
}

function toAgentModel(model: string | null): ProjectAgentConfig["explicit"] {
  return { provider: null, model, modelConfig: null };
}
