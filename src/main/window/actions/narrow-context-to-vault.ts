import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { toVaultId } from "../../database/vault-names.ts";

/** The same actor in another vault. Whether the actor may enter it is for the gates of the action to say. */
export function narrowContextToVault(context: ExecutionContext, vaultId?: string): ExecutionContext {
  const { activeVaultId, vaults, workingDirectory } = context.environment;
  if (!vaultId || vaultId === activeVaultId) return context;
  const vault = vaults.find(({ id }) => toVaultId(id) === toVaultId(vaultId));
  return context.withEnvironment({
    activeVaultId: vault?.id ?? vaultId,
    workingDirectory: vault?.path ?? workingDirectory,
  });
}
