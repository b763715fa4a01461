const PREFIX = "connection:";

/** The agent that answers for a vault whoever reaches it from outside, such as a chat bot. */
export function toConnectionAgentId(vaultId: string): string {
  return PREFIX + vaultId;
}

export function isConnectionAgentId(agentId: string): boolean {
  return agentId.startsWith(PREFIX);
}

export function parseConnectionAgentId(agentId: string): { vaultId: string } | undefined {
  const vaultId = isConnectionAgentId(agentId) ? agentId.slice(PREFIX.length) : "";
  return vaultId === "" ? undefined : { vaultId };
}
