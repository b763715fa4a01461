import { isConnectionAgentId } from "../../../database/context/connection-agent-id.ts";
import { parseProjectAgentId } from "../../../database/context/project-agent-id.ts";

/** Whether an agent belongs to a project or a connection. What it has not set itself is the default agent's. */
export function isBoundAgentId(id: string): boolean {
  return isConnectionAgentId(id) || parseProjectAgentId(id) !== undefined;
}
