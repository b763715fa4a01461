/*
 * Matches the datastores of deleted projects, as the vault's database lists them, with the folders
 * that are really there. Each match is deleted and then released in the database, one after the
 * other.
 */
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { listDatastoreFolders, releaseDatastoreFolder } from "../../database/vault/kept-datastore-folders.ts";
import type { UserVault } from "../../database/vault/open-user-vault.ts";
import { vaultDatabaseName } from "../../database/vault-names.ts";
import { FileSystemAPI } from "../../filesystem/api/file-system-api.ts";
import { messageOf } from "../../libs/message-of.ts";
import { listDeletedProjectDatastores } from "./records/delete-project-rows.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.project");

/**
 * Deletes what the vault's folder still holds of deleted projects. Never fails: what stays, as on a drive that is away, goes
 * the next time.
 */
export async function deleteFormerFiles(vault: UserVault): Promise<void> {
  try {
    const former = new Set(listDeletedProjectDatastores(vault.connect()));
    const fileSystem = findService(ServiceTokens.FileSystemInfra);
    // Without deleted datastores or a registered file system there is nothing to do, and the
    // folders aren't even listed.
    if (former.size === 0 || !fileSystem) return;
    // Lets through only names on the list of the deleted, so the folders of living projects stay.
    const folders = (await listDatastoreFolders(vault.path)).filter((name) => former.has(name));
    const files = new FileSystemAPI(vault.user, fileSystem);
    for (const name of folders) {
      const folder = `vault://${vaultDatabaseName(vault.id)}/datastores/${name}`;
      // Comes before the release: when it throws, the folder isn't released.
      await files.deleteDirectory(folder, { recursive: true });
      await vault.write((rows) => releaseDatastoreFolder(rows, name));
    }
    // It names what lies there.
    if (folders.length > 0) void findService(ServiceTokens.VaultSubsystem)?.refreshVaultManifest(vault.id);
  } catch (error) {
    // One failure ends the whole run, so the folders after it wait too.
    logger.warn("Files of a deleted project stay for now", { vaultId: vault.id, error: messageOf(error) });
  }
}
