import { existsSync } from "node:fs";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { VaultConnectionManager } from "../../../database/connection/vault-connection-manager.ts";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import { deleteVaultDatabase } from "../../../database/vault/delete-vault-database.ts";
import { listOwnDatastores } from "../../../database/vault/kept-datastore-folders.ts";
import { isKnownToBeDamaged } from "../../../database/vault/known-damage.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { noteFormerFolder } from "../../../filesystem/vaults/folder-traces.ts";
import type { VaultService } from "../../../filesystem/vaults/vault-service.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { findExportObstacle } from "../../export/runs/running-exports.ts";
import type { VectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import { getVaultCommitGate } from "../write-gate/get-vault-commit-gate.ts";
import { DeletionNotes } from "./deletion-notes.ts";
import { dropVaultVectorCollections } from "./drop-vault-vector-collections.ts";
import { LeftFiles, type LeftFilesNote } from "./left-files.ts";
import {
  describeRunningTask,
  findVaultTasks,
  restoreVaultImportTasks,
  type SchedulerCleanup,
  type SuspendedTasks,
  suspendVaultImportTasks,
  unblockTasks,
} from "./vault-import-tasks.ts";

export interface VaultDeletionServices {
  readonly databaseApi: DatabaseAPI;
  /** The connections that are found by the path of a database. */
  readonly dataGridConnectionManager: Pick<VaultConnectionManager, "closeConnection">;
  readonly vectorInfra?: VectorInfrastructure;
  readonly workerPool?: WorkerPoolSubsystem;
  readonly schedulerCleanup?: SchedulerCleanup | null;
  /** Ends what is being imported into the vault. Missing when the caller has seen to it. */
  readonly cancelImports?: () => Promise<void>;
  /** Called some time after the deletion when files could not be removed from this folder. */
  readonly onFilesStuck?: (dataPath: string) => void;
}

/** What a deletion has to leave in the vault's data folder: all, or imported files of which nobody knows whose they are. */
export interface FilesLeft {
  readonly dataPath: string;
  readonly reason: "unreachable" | "unknown";
}

export interface DeleteVaultResult {
  readonly success: boolean;
  readonly error?: string;
  readonly databaseDeleted: boolean;
  readonly metadataDeleted: boolean;
  readonly warnings: readonly string[];
  readonly filesLeft?: FilesLeft;
}

/**
 * Removes a vault's record and its schedules, and with `deleteFiles` all that it has stored. A vault into which a
 * scheduled import runs stays, or from which an export does; a deletion that stops early leaves the schedules as they were.
 */
export async function deleteVaultProcedure(
  vaultService: VaultService,
  vaultId: string,
  deleteFiles: boolean,
  services: VaultDeletionServices,
): Promise<DeleteVaultResult> {
  if (!(await vaultService.getVault(vaultId))) {
    const error = `Vault not found: ${vaultId}`;
    return { success: false, error, databaseDeleted: false, metadataDeleted: false, warnings: [] };
  }
  return new VaultDeletion(vaultService, vaultId, deleteFiles, services).run();
}

/** Removes what is still there of a vault that no register names, as one that was taken off the list. */
export function deleteUnlistedVault(
  vaultService: VaultService,
  vaultId: string,
  services: VaultDeletionServices,
): Promise<DeleteVaultResult> {
  return new VaultDeletion(vaultService, vaultId, true, services).run();
}

/** Ends the deletion with an error text that needs no introduction. */
class DeletionRefusal extends Error {}

class VaultDeletion {
  readonly #logger: NamedLogger = OTelLoggerFactory.getLogger("kestrune.services.vault.deletion");
  readonly #vaults: VaultService;
  readonly #vaultId: string;
  readonly #deleteFiles: boolean;
  readonly #services: VaultDeletionServices;
  readonly #notes: DeletionNotes;
  readonly #leftFiles: LeftFiles;
  readonly #warnings: string[] = [];
  #taskIds: string[] = [];
  #tasks: SuspendedTasks = { blockedTaskIds: [], suspendedTaskIds: [] };
  #databaseDeleted = false;
  #metadataDeleted = false;
  #files: LeftFilesNote | undefined;
  #filesLeft: FilesLeft | undefined;

  constructor(vaults: VaultService, vaultId: string, deleteFiles: boolean, services: VaultDeletionServices) {
    this.#vaults = vaults;
    this.#vaultId = vaultId;
    this.#deleteFiles = deleteFiles;
    this.#services = services;
    this.#notes = new DeletionNotes(vaults.config.appDataPath);
    this.#leftFiles = new LeftFiles(vaults, this.#logger);
  }

  async run(): Promise<DeleteVaultResult> {
    const vaultId = this.#vaultId;
    const deleteFiles = this.#deleteFiles;
    const databasePath = this.#vaults.getVaultDatabasePath(vaultId);
    const dataPath = await this.#findDataPath();
    this.#logger.info("Starting vault deletion", { vaultId, deleteFiles, databasePath, dataPath });
    const obstacle = findExportObstacle(vaultId);
    if (obstacle) return this.#finish(obstacle);
    const scheduler = this.#services.schedulerCleanup;
    if (!scheduler) return this.#finish("SchedulerSubsystem unavailable for vault deletion");
    try {
      const taskIds = findVaultTasks(scheduler, vaultId);
      this.#taskIds = taskIds;
      const running = taskIds.find((taskId) => scheduler.isTaskExecuting(taskId));
      if (running) return this.#finish(describeRunningTask(scheduler, running));
      const suspendedTaskIds = taskIds.filter((taskId) => scheduler.getTask(taskId)?.enabled);
      await this.#notes.write({ vaultId, taskIds, suspendedTaskIds });
      this.#tasks = await suspendVaultImportTasks(scheduler, taskIds, this.#logger);
      await this.#services.cancelImports?.();
      await this.#whileNobodyWrites(() => this.#deleteData(databasePath, dataPath));
      await this.#unregisterTasks(scheduler, taskIds);
      await this.#endNote();
      // There can be many files, so nobody waits for them.
      void this.#removeFiles(dataPath);
    } catch (error) {
      await this.#releaseTasks(scheduler);
      await this.#endNote();
      if (!this.#databaseDeleted) await this.#leftFiles.forget(vaultId);
      if (error instanceof DeletionRefusal) return this.#finish(error.message);
      return this.#finish(`Vault deletion failed: ${messageOf(error)}`);
    }
    this.#logger.info("Vault deletion complete", { vaultId, deleteFiles, warnings: this.#warnings.length });
    return this.#finish();
  }

  /** What was said and done about records that are gone is still to be forgotten, also when the schedules could not be removed. */
  async #endNote(): Promise<void> {
    const vaultId = this.#vaultId;
    const taskIds = this.#taskIds;
    const isGone = this.#databaseDeleted && this.#metadataDeleted;
    await (isGone ? this.#notes.write({ vaultId, taskIds, isGone }) : this.#notes.remove(vaultId));
  }

  /** Whoever waits for his turn meanwhile finds no vault any more. */
  async #whileNobodyWrites(work: () => Promise<void>): Promise<void> {
    const gate = getVaultCommitGate();
    await gate.acquire(this.#vaultId, "manual");
    try {
      await work();
    } finally {
      gate.release(this.#vaultId);
    }
  }

  async #deleteData(databasePath: string, dataPath: string | undefined): Promise<void> {
    // It may have begun while an import was waited for.
    const obstacle = findExportObstacle(this.#vaultId);
    if (obstacle) throw new DeletionRefusal(obstacle);
    // Which files are whose is known only as long as there is a database.
    if (this.#deleteFiles && dataPath) await this.#findFiles(dataPath);
    if (!this.#deleteFiles) await this.#keepFiles(dataPath);
    await this.#closeConnections(databasePath);
    if (this.#deleteFiles) {
      await this.#dropVectors();
      await this.#notes.write({ vaultId: this.#vaultId, taskIds: this.#taskIds, isDatabaseGoing: true });
      await this.#deleteDatabase();
    }
    await this.#deleteRecord();
  }

  #finish(error?: string): DeleteVaultResult {
    return {
      success: error === undefined,
      ...(error !== undefined && { error }),
      databaseDeleted: this.#databaseDeleted,
      metadataDeleted: this.#metadataDeleted,
      warnings: this.#warnings,
      ...(error === undefined && this.#filesLeft && { filesLeft: this.#filesLeft }),
    };
  }

  async #findDataPath(): Promise<string | undefined> {
    try {
      return await this.#vaults.getVaultDataPath(this.#vaultId);
    } catch {
      this.#warnings.push("Could not resolve vault data path");
      return undefined;
    }
  }

  async #findFiles(dataPath: string): Promise<void> {
    this.#files = await this.#leftFiles.remember(this.#vaultId, dataPath, this.#readOwnDatastores());
    const reason = await this.#leftFiles.findObstacle(this.#files);
    if (reason) this.#filesLeft = { dataPath, reason };
  }

  async #removeFiles(dataPath: string | undefined): Promise<void> {
    if (!this.#files || !dataPath || (await this.#leftFiles.remove(this.#files))) return;
    if (this.#filesLeft?.reason !== "unreachable") this.#services.onFilesStuck?.(dataPath);
  }

  /** For a vault that only leaves the list. */
  async #keepFiles(dataPath: string | undefined): Promise<void> {
    // An earlier attempt may have been to delete them.
    await this.#leftFiles.forget(this.#vaultId);
    // Writing could destroy what a rebuild still finds in it. The window remembers the folder, too.
    if (isKnownToBeDamaged(this.#vaults.getVaultDatabasePath(this.#vaultId))) return;
    const isOwn = dataPath === this.#vaults.getDefaultDataPath(this.#vaultId);
    this.#askDatabase("The folder of a vault could not be noted", (vault) =>
      noteFormerFolder(vault, isOwn ? undefined : dataPath),
    );
  }

  #readOwnDatastores(): string[] | undefined {
    return this.#askDatabase("Imports outside the application's own folder will stay", listOwnDatastores);
  }

  #askDatabase<Answer>(loss: string, ask: (vault: QueryConnection) => Answer): Answer | undefined {
    const vaultId = this.#vaultId;
    try {
      if (!existsSync(this.#vaults.getVaultDatabasePath(vaultId))) return undefined;
      return ask(this.#services.databaseApi.vault(vaultId));
    } catch (error) {
      this.#logger.warn(loss, { vaultId, error: messageOf(error) });
      return undefined;
    }
  }

  async #closeConnections(databasePath: string): Promise<void> {
    const { dataGridConnectionManager, databaseApi } = this.#services;
    try {
      dataGridConnectionManager.closeConnection(databasePath);
    } catch (error) {
      this.#logger.warn("Failed to close DataGrid connection (may not exist)", { error: messageOf(error) });
    }
    const { blocks, semantic, vectors } = vaultDatabaseNames(this.#vaultId);
    for (const name of [blocks, semantic, vectors]) {
      try {
        await databaseApi.infra.connectionManager.closeConnection(name);
      } catch (error) {
        this.#logger.debug(`Primary CM close skipped for ${name}`, { error: messageOf(error) });
      }
    }
  }

  async #dropVectors(): Promise<void> {
    try {
      const dropped = await dropVaultVectorCollections(this.#vaultId, this.#services, this.#logger);
      if (dropped.length === 0) return;
      const provider = this.#services.vectorInfra?.provider.name;
      this.#logger.info("Deleted vault vector collections", { provider, count: dropped.length });
    } catch (error) {
      throw new DeletionRefusal(`Failed to delete vault vector collections: ${messageOf(error)}`);
    }
  }

  async #deleteDatabase(): Promise<void> {
    try {
      await deleteVaultDatabase(this.#services.databaseApi, this.#vaultId, true);
      this.#databaseDeleted = true;
    } catch (error) {
      throw new DeletionRefusal(`Failed to delete vault database: ${messageOf(error)}`);
    }
  }

  async #deleteRecord(): Promise<void> {
    try {
      // One that was taken off the list has none.
      if (await this.#vaults.getVault(this.#vaultId)) await this.#vaults.deleteVault(this.#vaultId);
    } catch (error) {
      if (!this.#deleteRecordDirectly()) throw error;
      this.#logger.warn("VaultService metadata delete failed; used direct actors.db fallback", {
        error: messageOf(error),
      });
    }
    this.#metadataDeleted = true;
  }

  #deleteRecordDirectly(): boolean {
    try {
      const actors = this.#services.databaseApi.get("actors.db");
      return actors.run("DELETE FROM vaults WHERE id = ?", this.#vaultId).changes > 0;
    } catch {
      return false;
    }
  }

  async #unregisterTasks(scheduler: SchedulerCleanup, taskIds: readonly string[]): Promise<void> {
    const failure = `Vault ${this.#vaultId} metadata was deleted, but scheduler cleanup`;
    try {
      for (const taskId of taskIds) await scheduler.unregisterTask(taskId);
    } catch (error) {
      throw new DeletionRefusal(`${failure} failed: ${messageOf(error)}`);
    }
    const remaining = findVaultTasks(scheduler, this.#vaultId);
    if (remaining.length > 0) {
      throw new DeletionRefusal(`${failure} is incomplete. Remaining task(s): ${remaining.join(", ")}`);
    }
  }

  /** After a failure. Schedules of a vault that has lost its data must not start again. */
  async #releaseTasks(scheduler: SchedulerCleanup): Promise<void> {
    const { blockedTaskIds, suspendedTaskIds } = this.#tasks;
    if (this.#databaseDeleted || this.#metadataDeleted) unblockTasks(scheduler, blockedTaskIds);
    else await restoreVaultImportTasks(scheduler, blockedTaskIds, suspendedTaskIds, this.#logger);
  }
}
