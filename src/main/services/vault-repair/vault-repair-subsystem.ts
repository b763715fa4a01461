import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import { VaultRepairIpcChannel } from "../../../../shared/channels/vault-repair.ts";
import type { ShellApplication } from "../../../shell/api/application.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../core/workers/thread-pool.ts";
import type { ConnectionManager } from "../../database/connection/connection-manager.ts";
import { VaultConnectionManager } from "../../database/connection/vault-connection-manager.ts";
import { examineVaultFile, type VaultFileState } from "../../database/vault/examine-vault-file.ts";
import { forgetDamage } from "../../database/vault/known-damage.ts";
import { findOldestMigrationBackup, putBackupInPlace } from "../../database/vault/migration-backup-files.ts";
import { type ClosedVault, closeVault, findClosedVault } from "../../database/vault/upgrade/closed-vaults.ts";
import { vaultDatabaseNames } from "../../database/vault-names.ts";
import { isValidVaultId } from "../../filesystem/paths/path-parser.ts";
import type { VaultService } from "../../filesystem/vaults/vault-service.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import type { RebuildPlan } from "../vault/rehydration/plan-rebuild.ts";
import { REBUILD_WORKER, type RebuildTask } from "../vault/rehydration/rebuild-thread.ts";
import { whileVaultIsClosed } from "../vault/rehydration/while-vault-is-closed.ts";
import { upgradeVaultNow } from "../vault/upgrade-vault-now.ts";
import {
  type RebuildableVault,
  type VaultCondition,
  vaultRepairChannelConfig,
} from "./vault-repair-channel-config.ts";

export interface VaultRepairParts {
  readonly vaults: Pick<VaultService, "getVaultInfo" | "getVault" | "getVaultDatabasePath" | "config">;
  readonly connections: Pick<ConnectionManager, "closeConnection" | "getConnection">;
  readonly application: Pick<ShellApplication, "relaunch" | "quit">;
  /** Asks the user if a restart would cut off work. */
  readonly isRestartAgreed: () => Promise<boolean>;
}

const IDLE_TIMEOUT_MS = 10_000;
const CHECK_WORKER = locateWorkerScript("vault-check-worker.ts");
/** More than a new vault has, and read within milliseconds. */
const CHECKED_AT_ONCE_BYTES = 4 * 1024 * 1024;

/** Tells whether a vault's database can be used, and upgrades it or puts a copy in its place. Nothing is ever deleted. */
export class VaultRepairSubsystem extends SubSystemBaseClass<typeof vaultRepairChannelConfig> {
  readonly #parts: VaultRepairParts;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.vault-repair");
  readonly #thread = new ThreadPool({ idleTimeout: IDLE_TIMEOUT_MS });

  constructor(eventBus: CentralEventBus, parts: VaultRepairParts) {
    super(eventBus, { subsystemName: "vault-repair", channelConfig: vaultRepairChannelConfig });
    this.#parts = parts;
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    this.onIpcEvent(VaultRepairIpcChannel.EXAMINE, ({ vaultId }) => this.#examine(vaultId));
    this.onIpcEvent(VaultRepairIpcChannel.LIST_REBUILDABLE, ({ vaultId }) => this.#listRebuildable(vaultId));
    this.onIpcEvent(VaultRepairIpcChannel.UPGRADE, ({ vaultId }) => this.#upgrade(vaultId));
    this.onIpcEvent(VaultRepairIpcChannel.PUT_BACKUP_BACK, ({ vaultId }) => this.#putBackupBack(vaultId));
  }

  override async shutdown(): Promise<void> {
    await super.shutdown();
    await this.#thread.destroy();
  }

  async #examine(vaultId: string): Promise<VaultCondition> {
    const { databasePath, dataPath: folder } = await this.#parts.vaults.getVaultInfo(vaultId);
    const closed = findClosedVault(databasePath);
    const state = closed ? stateOf(closed) : await this.#check(databasePath);
    if (state === "sound") {
      forgetDamage(databasePath);
      const { isDatabaseLost } = await this.#planRebuild(vaultId);
      return { state: isDatabaseLost ? "emptied" : state, file: databasePath, folder };
    }
    this.#logger.error("A vault's database can't be used", { vaultId, state, databasePath });
    const backupPath = findOldestMigrationBackup(databasePath);
    const backupTime = backupPath && statSync(backupPath).mtimeMs;
    const obstacle = closed?.failure?.message;
    return {
      state,
      file: databasePath,
      folder,
      ...(obstacle && { obstacle }),
      ...(backupTime && { backupTime }),
    };
  }

  /** Nobody has opened the vault, so it can be used as soon as that has succeeded. */
  async #upgrade(vaultId: string): Promise<VaultCondition> {
    const { vaults } = this.#parts;
    const { name, databasePath } = await vaults.getVaultInfo(vaultId);
    await this.#closeConnections(vaultId, databasePath);
    await upgradeVaultNow(vaults.config.appDataPath, { id: vaultId, name });
    return this.#examine(vaultId);
  }

  async #listRebuildable(vaultId: string): Promise<RebuildableVault> {
    if (!isValidVaultId(vaultId)) throw new Error(`Invalid vault ID format: ${vaultId}`);
    const plan = await this.#planRebuild(vaultId);
    const { copyTime, isDatabaseLost, missing, records } = plan;
    const { listRebuildableSources } = await import("../vault/rehydration/list-rebuildable-sources.ts");
    return {
      sources: listRebuildableSources(plan),
      missingCount: missing.length,
      records: records && [...records],
      isDatabaseLost,
      ...(copyTime !== undefined && { copyTime }),
    };
  }

  async #check(path: string): Promise<VaultFileState> {
    if (isSmall(path)) return examineVaultFile(path);
    return (await this.#thread.run(path, { filename: CHECK_WORKER })) as VaultFileState;
  }

  /** Also for a vault of which only the folder is left. */
  async #planRebuild(vaultId: string): Promise<RebuildPlan> {
    const { vaults } = this.#parts;
    const vault = await vaults.getVault(vaultId);
    const places = {
      dataFolder: vault?.path ?? join(vaults.config.appDataPath, "vaults-data", vaultId),
      databasePath: vaults.getVaultDatabasePath(vaultId),
    };
    if (!isSmall(places.databasePath)) {
      const task: RebuildTask = { step: "planRebuild", input: places };
      return (await this.#thread.run(task, { filename: REBUILD_WORKER })) as RebuildPlan;
    }
    const { planRebuild } = await import("../vault/rehydration/plan-rebuild.ts");
    return planRebuild(places);
  }

  /**
   * The copy comes from before an upgrade, and only a start upgrades it before anybody reads it. Does nothing when the user
   * doesn't want one now.
   */
  async #putBackupBack(vaultId: string): Promise<{ keptPath?: string }> {
    const { databasePath } = await this.#parts.vaults.getVaultInfo(vaultId);
    const backupPath = findOldestMigrationBackup(databasePath);
    if (!backupPath) throw new Error("There is no copy of this vault's database any more.");
    if ((await this.#check(backupPath)) !== "sound")
      throw new Error(`The copy is damaged too: ${backupPath}`);
    if (!(await this.#parts.isRestartAgreed())) return {};
    const keptPath = await whileVaultIsClosed(databasePath, async () => {
      await this.#closeConnections(vaultId, databasePath);
      return putBackupInPlace(backupPath, databasePath);
    });
    closeVault(databasePath);
    this.#logger.info("A vault's database was replaced by its copy", { vaultId, backupPath, keptPath });
    this.#parts.application.relaunch();
    setImmediate(() => this.#parts.application.quit());
    return { keptPath };
  }

  async #closeConnections(vaultId: string, databasePath: string): Promise<void> {
    await this.#parts.connections.closeConnection(vaultDatabaseNames(vaultId).blocks);
    VaultConnectionManager.getInstance().closeConnection(databasePath);
  }
}

/** Whoever opens a new vault should not have to wait for a thread. */
function isSmall(databasePath: string): boolean {
  return !existsSync(databasePath) || statSync(databasePath).size <= CHECKED_AT_ONCE_BYTES;
}

function stateOf({ failure }: ClosedVault): VaultCondition["state"] {
  return failure?.code === "INTEGRITY_CHECK_FAILED" ? "damaged" : "outdated";
}
