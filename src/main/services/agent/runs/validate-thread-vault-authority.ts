import { isVaultAllowed } from "../../../database/context/is-vault-allowed.ts";
import type { ActionInvocationContext } from "../../action-registry/action-definition.ts";
import type { AgentThread } from "../memory/threads/agent-thread.ts";

/** Throws where a conversation belongs to another vault than the caller works in. */
export function validateThreadVaultAuthority(
  { id, vaultId }: Pick<AgentThread, "id" | "vaultId">,
  caller: {
    readonly actionContext?: Pick<ActionInvocationContext, "ctx">;
    readonly activeVaultId?: string | undefined;
  },
): void {
  // It is shown in every vault.
  if (vaultId === "") return;
  const context = caller.actionContext?.ctx;
  const activeVaultId = context?.environment.activeVaultId || caller.activeVaultId;
  if (activeVaultId && vaultId !== activeVaultId) throw new Error(`Thread ${id} is not in the active vault`);
  const allowedVaults = context?.capabilities.data.allowedVaults;
  if (allowedVaults && !isVaultAllowed(vaultId, allowedVaults)) {
    throw new Error(`Thread ${id} is outside the caller's allowed vaults`);
  }
}
