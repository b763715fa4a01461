import { existsSync } from "node:fs";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { isSqliteBusyError } from "../../core/retry/sqlite-busy-error.ts";
import { isDamagedFileError } from "../../database/connection/file-fault.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import { initializeVaultDatabase } from "../../database/vault/initialize-vault-database.ts";
import {
  keepDatastoreFolders,
  keepUnknownFolders,
  listDatastoreFolders,
} from "../../database/vault/kept-datastore-folders.ts";
import { isKnownToBeDamaged } from "../../database/vault/known-damage.ts";
import { vaultNeedsMigration } from "../../database/vault/migrations/run-vault-migration-steps.ts";
import { numberAfterAllEarlier } from "../../database/vault/number-after-all-earlier.ts";
import { isClosed } from "../../database/vault/upgrade/closed-vaults.ts";
import { vaultDatabaseNames } from "../../database/vault-names.ts";
import { withBusyTimeout } from "../../database/with-busy-timeout.ts";
import { writeWithoutStalling } from "../../database/write-without-stalling.ts";
import { requireVaultFolder } from "../../filesystem/guards/require-vault-folder.ts";
import type { VaultService } from "../../filesystem/vaults/vault-service.ts";
import { messageOf } from "../../libs/message-of.ts";
import { closeVaultDatabase } from "./rehydration/release-vault-database.ts";
import { upgradeVaultNow } from "./upgrade-vault-now.ts";

/** An event's own record follows its base row, so a young row without one may still be under way. */
const UNFINISHED_EVENT_MS = 60_000;

const LONGEST_STALL_MS = 20;
const DELETE_UNFINISHED_EVENTS = `
  DELETE FROM event WHERE ctime < ? AND _id NOT IN (
    SELECT event_id FROM event_import
    UNION ALL SELECT event_id FROM event_update
    UNION ALL SELECT event_id FROM event_delete
    UNION ALL SELECT event_id FROM event_reparse
    UNION ALL SELECT event_id FROM event_export
    UNION ALL SELECT event_id FROM event_rewind
    UNION ALL SELECT event_id FROM event_rehydration)`;

interface VaultDatabasesParts {
  readonly vaults: VaultService;
  readonly logger: NamedLogger;
  /** Whether this process is importing into the vault. */
  readonly isImportingInto: (vaultId: string) => boolean;
}

/** Makes the databases of vaults ready for use. */
export class VaultDatabases {
  readonly #vaults: VaultService;
  readonly #logger: NamedLogger;
  readonly #isImportingInto: (vaultId: string) => boolean;
  readonly #orphanCleanedVaults = new Set<string>();

  constructor({ vaults, logger, isImportingInto }: VaultDatabasesParts) {
    this.#vaults = vaults;
    this.#logger = logger;
    this.#isImportingInto = isImportingInto;
  }

  /** Gives nothing when the vault has no database, or none that can be used. */
  getVaultConnection(vaultId: string): QueryConnection | undefined {
    const path = this.#vaults.getVaultDatabasePath(vaultId);
    // Opening a missing database would create an empty file in its place.
    if (!existsSync(path) || isKnownToBeDamaged(path) || isClosed(path)) return undefined;
    try {
      return createSystemDatabaseAPI().vault(vaultId);
    } catch (error) {
      this.#logger.error("[VaultSubSystem] Could not open the vault's database", { vaultId, error });
      return undefined;
    }
  }

  /**
   * Creates the vault's database if it has none, and brings an older one to the newest version. One that stays closed is
   * no failure: the window says why.
   */
  async ensureVaultMigrated(vaultId: string): Promise<void> {
    const path = this.#vaults.getVaultDatabasePath(vaultId);
    if (isClosed(path)) return;
    if (!this.#hasTables(vaultId)) await this.#createDatabase(vaultId, await this.#listFolders(vaultId));
    if (vaultNeedsMigration(createSystemDatabaseAPI(), vaultId)) await this.#upgrade(vaultId);
    await this.cleanupOrphanedEvents(vaultId);
  }

  /** Removes, once in the process, events that a crash has left without their own record. Never fails. */
  async cleanupOrphanedEvents(vaultId: string): Promise<void> {
    if (this.#orphanCleanedVaults.has(vaultId)) return;
    const vault = this.getVaultConnection(vaultId);
    // An import writes its event at the start and the event's record at the end, which may be hours later.
    if (!vault || this.#isImportingInto(vaultId)) return;
    try {
      const { changes } = withBusyTimeout(vault.raw, LONGEST_STALL_MS, () =>
        vault.run(DELETE_UNFINISHED_EVENTS, Date.now() - UNFINISHED_EVENT_MS),
      );
      if (changes > 0) this.#logger.warn(`Cleaned up ${changes} orphaned event(s) in vault ${vaultId}`);
    } catch (error) {
      // Nobody needs them gone now. The vault's next activation tries again.
      if (isSqliteBusyError(error)) return;
      this.#logger.error(`Failed to clean up orphaned events in vault ${vaultId}`, { error });
    }
    this.#orphanCleanedVaults.add(vaultId);
  }

  /**
   * Before the vault gets another data folder: what lies there already is not the vault's to tidy away. A database that can't
   * be read is no obstacle, since it can only be rebuilt from the right folder, which notes the same.
   */
  async keepFoldersOf(vaultId: string, dataPath: string): Promise<void> {
    // Without that note, only folders go that hold no import.
    if (isClosed(this.#vaults.getVaultDatabasePath(vaultId))) return;
    const folders = await listDatastoreFolders(dataPath);
    await this.unlessDamaged(vaultId, async () => {
      if (!this.#hasTables(vaultId)) await this.#createDatabase(vaultId, folders);
      await writeWithoutStalling(
        () => createSystemDatabaseAPI().vault(vaultId),
        (vault) => keepUnknownFolders(vault, folders),
      );
    });
  }

  /** For work on a vault's database that is no loss where the vault has to be rebuilt. */
  async unlessDamaged(vaultId: string, work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      if (!isDamagedFileError(error)) throw error;
      this.#logger.warn("A vault's database is damaged and stays as it is", {
        vaultId,
        error: messageOf(error),
      });
    }
  }

  async #upgrade(vaultId: string): Promise<void> {
    this.#logger.info(`Running migrations for vault: ${vaultId}`);
    const { connectionManager } = createSystemDatabaseAPI().infra;
    await connectionManager.closeConnection(vaultDatabaseNames(vaultId).blocks);
    const { name } = await this.#vaults.getVaultInfo(vaultId);
    const result = await upgradeVaultNow(this.#vaults.config.appDataPath, { id: vaultId, name });
    if (!result) return;
    const { error, previousVersion, currentVersion, migrationsApplied } = result;
    if (error) this.#logger.error(`Vault migration failed for ${vaultId}`, { error: error.message });
    else {
      const versions = `from v${previousVersion} to v${currentVersion}`;
      this.#logger.info(`Vault ${vaultId} migrated ${versions}`, { migrationsApplied });
    }
  }

  // A process that was killed while it created the database leaves a file without tables. Where a missing one couldn't be
  // made, others may have opened it all the same, and have added tables of theirs.
  #hasTables(vaultId: string): boolean {
    if (!existsSync(this.#vaults.getVaultDatabasePath(vaultId))) return false;
    const vault = createSystemDatabaseAPI().vault(vaultId);
    return vault.get("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'block'") !== undefined;
  }

  async #listFolders(vaultId: string): Promise<string[]> {
    const { dataPath: path, databasePath } = await this.#vaults.getVaultInfo(vaultId);
    // On a drive that is not connected now there may be imports, which could not be noted.
    await requireVaultFolder({ id: vaultId, path, databasePath });
    return listDatastoreFolders(path);
  }

  async #createDatabase(vaultId: string, folders: readonly string[]): Promise<void> {
    await closeVaultDatabase(this.#vaults.getVaultDatabasePath(vaultId), vaultId);
    await initializeVaultDatabase(createSystemDatabaseAPI(), vaultId, {
      overwrite: true,
      fill(vault) {
        numberAfterAllEarlier(vault);
        keepDatastoreFolders(vault, folders);
      },
    });
    this.#logger.info("[VaultSubSystem] Created vault database", { vaultId, keptFolders: folders.length });
  }
}
