import { parseConnectionAgentId } from "../../../database/context/connection-agent-id.ts";
import { parseProjectAgentId } from "../../../database/context/project-agent-id.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import type { ResolvedAgent } from "../agents/resolved-agent.ts";

/** Those of projects and connections are read when they are first needed. */
export async function resolveAgentForChatRun(
  registry: Pick<AgentRegistry, "getAgent" | "getOrCreateProjectAgent" | "getOrCreateConnectionAgent">,
  agentId: string,
): Promise<ResolvedAgent | undefined> {
  const known = registry.getAgent(agentId);
  if (known) return known;
  const project = parseProjectAgentId(agentId);
  if (project) return registry.getOrCreateProjectAgent(project);
  const connection = parseConnectionAgentId(agentId);
  return connection && registry.getOrCreateConnectionAgent(connection);
}
