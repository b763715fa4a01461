import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import type { AgentSubSystem } from "../agent-subsystem.ts";
import type { AgentDirectoryParts } from "./agent-directory.ts";
import { AgentStorage } from "./agent-storage.ts";

/** Lets the window show and change the agents. */
export function answerAgentRequests(
  agents: Pick<AgentSubSystem, "onIpcEvent">,
  parts: Omit<AgentDirectoryParts, "storage">,
): void {
  const openDirectory = async () => {
    const { AgentDirectory } = await import("./agent-directory.ts");
    return new AgentDirectory({ ...parts, storage: new AgentStorage(createSystemDatabaseAPI()) });
  };
  agents.onIpcEvent(AgentIpcChannel.LIST_AGENTS, async () => (await openDirectory()).list());
  agents.onIpcEvent(AgentIpcChannel.CREATE_AGENT, async (agent) => (await openDirectory()).create(agent));
  agents.onIpcEvent(AgentIpcChannel.UPDATE_AGENT, async ({ agentId, changes }) =>
    (await openDirectory()).update(agentId, changes),
  );
  agents.onIpcEvent(AgentIpcChannel.DELETE_AGENT, async ({ agentId }) =>
    (await openDirectory()).delete(agentId),
  );
}
