import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import { deleteVaultDatabase } from "../../../database/vault/delete-vault-database.ts";
import type { VaultService } from "../../../filesystem/vaults/vault-service.ts";
import { type DeletionNote, DeletionNotes } from "./deletion-notes.ts";
import type { LeftFiles } from "./left-files.ts";
import { findVaultTasks, restoreVaultImportTasks, type SchedulerCleanup } from "./vault-import-tasks.ts";

interface DeletionServices {
  readonly vaults: VaultService;
  readonly leftFiles: LeftFiles;
  readonly scheduler: SchedulerCleanup;
  readonly logger: NamedLogger;
}

/**
 * For the start after the application was killed while it deleted vaults. A vault that still had its data stays, with
 * its schedules as they were; of the others, the rest goes too. Never fails.
 */
export async function endInterruptedDeletions(services: DeletionServices): Promise<void> {
  const notes = new DeletionNotes(services.vaults.config.appDataPath);
  for (const note of await notes.readAll()) {
    const { vaultId, taskIds, files, isDatabaseGoing, isGone } = note;
    if (isGone) continue;
    try {
      await endDeletion(note, services);
      if (files) await services.leftFiles.remember(vaultId, files.dataPath);
      await (isDatabaseGoing ? notes.write({ vaultId, taskIds, isGone: true }) : notes.remove(vaultId));
    } catch (error) {
      services.logger.error("An interrupted vault deletion could not be ended", { vaultId, error });
      // Whoever uses the vault from now on must not lose it at a later start.
      await notes.remove(vaultId);
    }
  }
  // There can be many files, so nobody waits for them.
  void services.leftFiles.removeAll();
}

async function endDeletion(
  { vaultId, suspendedTaskIds, isDatabaseGoing }: DeletionNote,
  { vaults, scheduler, logger }: DeletionServices,
): Promise<void> {
  const isRegistered = (await vaults.getVault(vaultId)) !== null;
  if (isRegistered && !isDatabaseGoing) {
    return restoreVaultImportTasks(scheduler, [], suspendedTaskIds, logger);
  }
  // Also of a vault that was on no list.
  if (isDatabaseGoing) await deleteVaultDatabase(createSystemDatabaseAPI(), vaultId, true);
  if (isRegistered) await vaults.deleteVault(vaultId);
  for (const taskId of findVaultTasks(scheduler, vaultId)) await scheduler.unregisterTask(taskId);
  logger.info("Ended an interrupted vault deletion", { vaultId });
}
