import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import {
  listDeletedDatastores,
  listKeptDatastoreFolders,
} from "../../../database/vault/kept-datastore-folders.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { vaultDatabaseName } from "../../../database/vault-names.ts";
import { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import { requireSoundTable } from "../maintenance/require-sound-table.ts";

/**
 * Deletes what the vault's folder still holds of deleted datastores: the application may have ended before, or the folder
 * was on a drive that was away. Files that were to stay do so.
 */
export async function deleteFormerFiles(vault: UserVault): Promise<void> {
  const fileSystem = findService(ServiceTokens.FileSystemInfra);
  if (!fileSystem) return;
  const kept = new Set(listKeptDatastoreFolders(vault.connect()));
  const deleted = listDeletedDatastores(vault.connect()).filter(({ guid }) => !kept.has(guid));
  const former = new Set(deleted.map(({ guid }) => guid));
  const files = new FileSystemAPI(vault.user, fileSystem);
  const folder = `vault://${vaultDatabaseName(vault.id)}/datastores`;
  if (former.size === 0 || !(await files.exists(folder))) return;
  const left = (await files.listDirectory(folder)).filter((name) => former.has(name));
  if (left.length === 0) return;
  requireSoundTable(vault.connect(), "datastore");
  requireSoundTable(vault.connect(), "vault_settings");
  for (const name of left) await files.deleteDirectory(`${folder}/${name}`, { recursive: true });
  // It names what lies there.
  void findService(ServiceTokens.VaultSubsystem)?.refreshVaultManifest(vault.id);
}
