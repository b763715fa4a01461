import type { AgentTrustLevel } from "../../../database/context/execution-context-state.ts";
import type { AgentRow } from "./agent-row.ts";
import { isBoundAgentId } from "./is-bound-agent-id.ts";

/** An agent is trusted when the application or a user has made it. A row that nobody answers for is kept in. */
export function inferTrustLevelFromRow({
  id,
  is_system: isSystem,
  owner_id: ownerId,
}: Pick<AgentRow, "id" | "is_system" | "owner_id">): AgentTrustLevel {
  return isSystem || isBoundAgentId(id) || ownerId !== null ? "trusted" : "sandboxed";
}
