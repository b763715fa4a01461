/*
 * Deletes vaults in two passes. The first lists them and finds for each either a target to delete
 * or a reason to refuse, without deleting anything; the second runs only when nothing was refused.
 * wouldVaultsStay runs the first pass alone, so that a caller can ask beforehand. Running work and
 * the target are checked again right before each deletion, as time passes while other vaults go.
 * Both passes end in one report, which joins the failures into a message and asks for a restart
 * once at least one vault is gone.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { ClearCategoryResult } from "../../../../shared/channels/system.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import type { ServiceToken } from "../../core/container/service-token.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { getCommonUserPath, getUserDataPath } from "../../core/platform/common-user-path.ts";
import { VaultConnectionManager } from "../../database/connection/vault-connection-manager.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import { createSystemFileSystemAPI } from "../../filesystem/api/create-system-file-system-api.ts";
import { isValidVaultId } from "../../filesystem/paths/path-parser.ts";
import type { VaultInfo, VaultService } from "../../filesystem/vaults/vault-service.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { messageOf } from "../../libs/message-of.ts";
import { findExportObstacle } from "../../services/export/runs/running-exports.ts";
import {
  deleteUnlistedVault,
  deleteVaultProcedure,
} from "../../services/vault/deletion/delete-vault-procedure.ts";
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
  /**
   * Either a short code such as "import-running" or the message of the error that stopped the
   * deletion. It is shown to the user in parentheses after the vault's name.
   */
  readonly reason: string;
  readonly targetRef?: string;
}

/**
 * Listed and unlisted vaults share this shape, so that one loop can handle both. isListed later
 * decides which procedure deletes the vault.
 */
interface VaultToDelete extends Pick<VaultInfo, "id" | "name" | "dataPath"> {
  readonly isListed: boolean;
}

/**
 * Deletes every vault with its data folder, also those that are on no list. If one of them can't go, all stay: the user
 * should see why instead of being left with some. A vault is forgotten last, so that the rest of an interrupted deletion can
 * still be deleted.
 */
export async function clearVaultsData(): Promise<VaultsClearing> {
  const { vaultService } = DIContainer.getInstance().resolve(ServiceTokens.FileSystemInfra);
  const { vaults, targets, refused } = await examineVaults(vaultService);
  if (refused.length > 0) return report(vaults, [], refused);

  const deletedVaults: string[] = [];
  const failed: VaultFailure[] = [];
  // From here on a failure no longer keeps the other vaults: it is noted and the loop goes on, so
  // the result can name deleted and failed vaults side by side.
  for (const [vault, target] of targets) {
    const { id: vaultId } = vault;
    try {
      await deleteVault(vaultService, vault, target);
      deletedVaults.push(vaultId);
    } catch (error) {
      failed.push({ vaultId, reason: messageOf(error), targetRef: target.targetRef });
    }
  }
  return report(vaults, deletedVaults, failed);
}

/** Whether all vaults would stay now, as one of them can't go. */
export async function wouldVaultsStay(): Promise<boolean> {
  const { vaultService } = DIContainer.getInstance().resolve(ServiceTokens.FileSystemInfra);
  return (await examineVaults(vaultService)).refused.length > 0;
}

async function examineVaults(vaultService: VaultService) {
  const vaults = await listVaults(vaultService);
  const targets = new Map<VaultToDelete, DeletionTarget>();
  const refused: VaultFailure[] = [];
  for (const vault of vaults) {
    // Running work is looked for first; the path of a busy vault isn't examined, as it is refused
    // anyway.
    const reason = findRunningWork(vault.id);
    const validation = reason
      ? { ok: false as const, reason }
      : await validateVaultDataDeletionPath(vault.id, vault.dataPath);
    if (validation.ok) {
      targets.set(vault, validation.target);
    } else {
      // Everything but the ok flag is passed on, so that the reason and whatever reference comes
      // with it reach the report.
      const { ok: _, ...refusal } = validation;
      refused.push({ vaultId: vault.id, ...refusal });
    }
  }
  return { vaults, targets, refused };
}

/**
 * Joins the vaults on the list with folders that look like vaults but are on no list, such as
 * those left by an interrupted deletion. Both the configuration's vaults folder and vaults-data
 * are searched, because either may be the only trace of a vault.
 */
async function listVaults(vaultService: VaultService): Promise<VaultToDelete[]> {
  const ids = await vaultService.getVaultIds();
  const listed = await Promise.all(ids.map((id) => vaultService.getVaultInfo(id)));
  const dataFolder = join(getUserDataPath(), "vaults-data");
  const found = await Promise.all([join(getCommonUserPath("config"), "vaults"), dataFolder].map(listFolders));
  // The set makes one vault of an id found in both folders. Names that are no valid vault id are
  // skipped, so a folder "My notes" beside the vaults is left alone.
  const unlisted = new Set(found.flat().filter((name) => isValidVaultId(name) && !ids.includes(name)));
  return [
    ...listed.map((vault) => ({ ...vault, isListed: true })),
    ...[...unlisted].map((id) => ({ id, name: id, dataPath: join(dataFolder, id), isListed: false })),
  ];
}

async function listFolders(path: string): Promise<string[]> {
  const entries = await readdir(path, { withFileTypes: true }).catch((error: unknown) => {
    // A folder that doesn't exist holds no vaults. Any other error is thrown on and ends the run
    // before anything is deleted, since an incomplete list would hide vaults.
    if (hasErrorCode(error, "ENOENT")) return [];
    throw error;
  });
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

/**
 * Answers why the vault can't go now, or undefined if nothing works on it. Exports come first,
 * then imports of the import subsystem, then scheduled tasks; a task that is scheduled but not
 * executing is no obstacle.
 */
function findRunningWork(vaultId: string): string | undefined {
  const scheduler = DIContainer.getInstance().resolve(ServiceTokens.SchedulerSubsystem);
  const obstacle = findExportObstacle(vaultId);
  if (obstacle) return obstacle;
  if (find(ServiceTokens.ImportV2Subsystem)?.isImportingInto(vaultId)) return "import-running";
  const running = findVaultTasks(scheduler, vaultId).find((taskId) => scheduler.isTaskExecuting(taskId));
  if (running === undefined) return undefined;
  return scheduler.getTask(running)?.taskKind === "export" ? "export-running" : "import-running";
}

/**
 * Throws on every failure, because the caller turns the message into the vault's reason. The data
 * folder goes before the database and the entry in the list: if it can't be deleted, the vault is
 * still known and can be tried again.
 */
async function deleteVault(
  vaults: VaultService,
  { id: vaultId, isListed }: VaultToDelete,
  target: DeletionTarget,
): Promise<void> {
  // It may have begun while other vaults were deleted.
  const reason = findRunningWork(vaultId);
  if (reason) throw new Error(reason);
  await deleteDataFolder(target);
  const databaseApi = createSystemDatabaseAPI();
  // Should we be killed now, the next start must not tell the user that the vault has lost its database.
  databaseApi.get("actors.db").run("UPDATE vaults SET last_accessed_at = NULL WHERE id = ?", vaultId);
  const services = {
    databaseApi,
    dataGridConnectionManager: VaultConnectionManager.getInstance(),
    vectorInfra: find(ServiceTokens.VectorInfrastructure),
    workerPool: find(ServiceTokens.WorkerPoolSubsystem),
    schedulerCleanup: find(ServiceTokens.SchedulerSubsystem),
  };
  const { success, error } = await (isListed
    ? deleteVaultProcedure(vaults, vaultId, true, services)
    : deleteUnlistedVault(vaults, vaultId, services));
  if (!success) throw new Error(error);
}

async function deleteDataFolder(target: DeletionTarget): Promise<void> {
  const files = createSystemFileSystemAPI();
  // The target was examined before the other vaults were deleted, and the folder may have been
  // moved or replaced since.
  const recheck = await recheckDeletionTarget(target);
  if (!recheck.ok) throw new Error(recheck.reason);
  const { success, error } = await files.deleteDirectoryVerified(target.uri, { eventPath: target.targetRef });
  if (!success) throw new Error(error?.message ?? "The data folder could not be deleted");
}

function report(
  vaults: readonly VaultToDelete[],
  deletedVaults: readonly string[],
  failed: readonly VaultFailure[],
): VaultsClearing {
  // Failures carry only ids, while the user knows names: a vault named "Moved" becomes "Moved
  // (unowned-or-relocated-path)". An unlisted vault appears under its id.
  const names = new Map(vaults.map(({ id, name }) => [id, name]));
  const reasons = failed.map(({ vaultId, reason }) => `${names.get(vaultId)} (${reason})`);
  return {
    success: failed.length === 0,
    ...(failed.length > 0 && { error: `Vaults that can't be deleted: ${reasons.join(", ")}` }),
    details: { deletedVaults, failedVaults: failed, restartRequired: deletedVaults.length > 0 },
  };
}

/**
 * For services that may not be bound. resolve is called only after hasBinding, so a missing
 * service is undefined instead of an error.
 */
function find<Service>(token: ServiceToken<Service>): Service | undefined {
  const container = DIContainer.getInstance();
  return container.hasBinding(token) ? container.resolve(token) : undefined;
}
