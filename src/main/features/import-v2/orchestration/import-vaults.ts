import { join } from "node:path";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { openUserVault, type UserVault } from "../../../database/vault/open-user-vault.ts";
import { requireVaultFolder } from "../../../filesystem/guards/require-vault-folder.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";

/** A vault of the active user into which can be imported now. */
export interface ImportVault extends Pick<UserVault, "id" | "path" | "databasePath" | "connect"> {
  readonly userId: string;
}

export function datastoreFolder({ path }: ImportVault, datastoreGuid: string): string {
  return join(path, "datastores", datastoreGuid);
}

/**
 * The active vault when no other is named. Fails for one that the active user may not use, and for one into which
 * nothing can be imported now: a folder that is made anew would hide that the drive with the real one is missing.
 */
export async function openImportVault(vaultId?: string): Promise<ImportVault> {
  const vault = await openUserVault(vaultId).catch((error: unknown) => {
    if (!hasErrorCode(error, "VAULT_ACCESS_DENIED")) throw error;
    throw new Error(`No access to vault "${vaultId}"`, { cause: error });
  });
  await requireVaultFolder(vault);
  const vaults = findService(ServiceTokens.VaultSubsystem);
  if (vaults?.isBeingDeleted(vault.id)) throw new Error(`The vault "${vault.name}" is being deleted.`);
  if (vaults?.isBeingRebuilt(vault.id)) {
    throw new Error(`The vault "${vault.name}" is being rebuilt. Try again when that is done.`);
  }
  const { id, path, databasePath, connect, user } = vault;
  return { id, path, databasePath, connect, userId: user.actorId };
}
