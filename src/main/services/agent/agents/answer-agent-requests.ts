import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import type { AgentSubSystem } from "../agent-subsystem.ts";
import { AgentDirectory, type AgentDirectoryParts } from "./agent-directory.ts";
import { AgentStorage } from "./agent-storage.ts";

/** Lets the window show and change the agents. */
export function answerAgentRequests(
  agents: Pick<AgentSubSystem, "onIpcEvent">,
  parts: Omit<AgentDirectoryParts, "storage">,
): void {
  const openDirectory = () =>
    new AgentDirectory({ ...parts, storage: new AgentStorage(createSystemDatabaseAPI()) });
  agents.onIpcEvent(AgentIpcChannel.LIST_AGENTS, () => openDirectory().list());
  agents.onIpcEvent(AgentIpcChannel.CREATE_AGENT, (agent) => openDirectory().create(agent));
  agents.onIpcEvent(AgentIpcChannel.UPDATE_AGENT, ({ agentId, changes }) =>
    openDirectory().update(agentId, changes),
  );
  agents.onIpcEvent(AgentIpcChannel.DELETE_AGENT, ({ agentId }) => openDirectory().delete(agentId));
}
