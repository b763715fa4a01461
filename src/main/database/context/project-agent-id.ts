import { toVaultId } from "../vault-names.ts";

/** The same for a vault's id with its prefix and without. */
export function toProjectAgentId(vaultId: string, projectId: number): string {
  return `project:${toVaultId(vaultId)}:${projectId}`;
}

/** Which project an agent works for, or undefined for an agent of another kind. */
export function parseProjectAgentId(agentId: string): { vaultId: string; projectId: number } | undefined {
  const [, vaultId, projectId] = /^project:(.+):(\d+)$/.exec(agentId) ?? [];
  return vaultId === undefined ? undefined : { vaultId, projectId: Number(projectId) };
}
