import type { ClearCategoryResult } from "../../../../shared/channels/system.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import type { ServiceToken } from "../../core/container/service-token.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { VaultConnectionManager } from "../../database/connection/vault-connection-manager.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import { createSystemFileSystemAPI } from "../../filesystem/api/create-system-file-system-api.ts";
import type { VaultInfo, VaultService } from "../../filesystem/vaults/vault-service.ts";
import { messageOf } from "../../libs/message-of.ts";
import { deleteVaultProcedure } from "../../services/vault/deletion/delete-vault-procedure.ts";
import { findVaultTasks } from "../../services/vault/deletion/vault-import-tasks.ts";
import {
  type DeletionTarget,
  recheckDeletionTarget,
  validateVaultDataDeletionPath,
} from "./vault-data-deletion.ts";

export interface VaultsClearing extends ClearCategoryResult {
  readonly details: {
    readonly deletedVaults: readonly string[];
    readonly failedVaults: readonly VaultFailure[];
    /** Whether anything is gone of which the running application still knows. */
    readonly restartRequired: boolean;
  };
}

/** A vault that was not deleted. */
interface VaultFailure {
  readonly vaultId: string;
  readonly reason: string;
  readonly targetRef?: string;
}

/**
 * Deletes every vault with its data folder. If one of them can't go, all stay: the user should see why instead of being
 * left with some. A vault is forgotten last, so that the rest of an interrupted deletion can still be deleted.
 */
export async function clearVaultsData(): Promise<VaultsClearing> {
  const { vaultService } = DIContainer.getInstance().resolve(ServiceTokens.FileSystemInfra);
  const ids = await vaultService.getVaultIds();
  const vaults = await Promise.all(ids.map((id) => vaultService.getVaultInfo(id)));
  const targets = new Map<VaultInfo, DeletionTarget>();
  const refused: VaultFailure[] = [];
  for (const vault of vaults) {
    const reason = findRunningWork(vault.id);
    const validation = reason
      ? { ok: false as const, reason }
      : await validateVaultDataDeletionPath(vault.id, vault.dataPath);
    if (validation.ok) {
      targets.set(vault, validation.target);
    } else {
      const { ok: _, ...refusal } = validation;
      refused.push({ vaultId: vault.id, ...refusal });
    }
  }
  if (refused.length > 0) return report(vaults, [], refused);

  const deletedVaults: string[] = [];
  const failed: VaultFailure[] = [];
  for (const [{ id: vaultId }, target] of targets) {
    try {
      await deleteVault(vaultService, vaultId, target);
      deletedVaults.push(vaultId);
    } catch (error) {
      failed.push({ vaultId, reason: messageOf(error), targetRef: target.targetRef });
    }
  }
  return report(vaults, deletedVaults, failed);
}

function findRunningWork(vaultId: string): "import-running" | "export-running" | undefined {
  const scheduler = DIContainer.getInstance().resolve(ServiceTokens.SchedulerSubsystem);
  if (find(ServiceTokens.ImportV2Subsystem)?.isImportingInto(vaultId)) return "import-running";
  const running = findVaultTasks(scheduler, vaultId).find((taskId) => scheduler.isTaskExecuting(taskId));
  if (running === undefined) return undefined;
  return scheduler.getTask(running)?.taskKind === "export" ? "export-running" : "import-running";
}

async function deleteVault(vaults: VaultService, vaultId: string, target: DeletionTarget): Promise<void> {
  // It may have begun while other vaults were deleted.
  const reason = findRunningWork(vaultId);
  if (reason) throw new Error(reason);
  await deleteDataFolder(target);
  const databaseApi = createSystemDatabaseAPI();
  // Should we be killed now, the next start must not tell the user that the vault has lost its database.
  databaseApi.get("actors.db").run("UPDATE vaults SET last_accessed_at = NULL WHERE id = ?", vaultId);
  const { success, error } = await deleteVaultProcedure(vaults, vaultId, true, {
    databaseApi,
    dataGridConnectionManager: VaultConnectionManager.getInstance(),
    vectorInfra: find(ServiceTokens.VectorInfrastructure),
    workerPool: find(ServiceTokens.WorkerPoolSubsystem),
    schedulerCleanup: find(ServiceTokens.SchedulerSubsystem),
  });
  if (!success) throw new Error(error);
}

async function deleteDataFolder(target: DeletionTarget): Promise<void> {
  const files = createSystemFileSystemAPI();
  const recheck = await recheckDeletionTarget(target);
  if (!recheck.ok) throw new Error(recheck.reason);
  const { success, error } = await files.deleteDirectoryVerified(target.uri, { eventPath: target.targetRef });
  if (!success) throw new Error(error?.message ?? "The data folder could not be deleted");
}

function report(
  vaults: readonly VaultInfo[],
  deletedVaults: readonly string[],
  failed: readonly VaultFailure[],
): VaultsClearing {
  const names = new Map(vaults.map(({ id, name }) => [id, name]));
  const reasons = failed.map(({ vaultId, reason }) => `${names.get(vaultId)} (${reason})`);
  return {
    success: failed.length === 0,
    ...(failed.length > 0 && { error: `Vaults that can't be deleted: ${reasons.join(", ")}` }),
    details: { deletedVaults, failedVaults: failed, restartRequired: deletedVaults.length > 0 },
  };
}

function find<Service>(token: ServiceToken<Service>): Service | undefined {
  const container = DIContainer.getInstance();
  return container.hasBinding(token) ? container.resolve(token) : undefined;
}
