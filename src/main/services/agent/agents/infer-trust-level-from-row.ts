import { isConnectionAgentId } from "../../../database/context/connection-agent-id.ts";
import type { AgentTrustLevel } from "../../../database/context/execution-context-state.ts";
import { parseProjectAgentId } from "../../../database/context/project-agent-id.ts";
import type { AgentRow } from "./agent-row.ts";

/** An agent is trusted when the application or a user has made it. A row that nobody answers for is kept in. */
export function inferTrustLevelFromRow({
  id,
  is_system: isSystem,
  owner_id: ownerId,
}: Pick<AgentRow, "id" | "is_system" | "owner_id">): AgentTrustLevel {
  const isOurs = isSystem || isConnectionAgentId(id) || parseProjectAgentId(id) !== undefined;
  return isOurs || ownerId !== null ? "trusted" : "sandboxed";
}
