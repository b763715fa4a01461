/*
 * Answers what the removal of leftover datastore folders depends on, and removes a folder when
 * told to. The guids in the database and the folders on disk are the two sides to compare; names
 * without a datastore then go through withoutOnlyCopies before they are deleted. The deletion
 * doesn't repeat these checks, so keeping to that order is up to the caller. Trouble with the
 * vault's database is thrown, whereas a folder that can't be deleted is logged and answered with
 * false.
 */
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { ToastPublisher } from "../../../core/event-bus/toast-publisher.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { listKeptDatastoreFolders } from "../../../database/vault/kept-datastore-folders.ts";
import { isKnownToBeDamaged } from "../../../database/vault/known-damage.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import { vaultDatabaseName } from "../../../database/vault-names.ts";
import { listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { isCommittedEvent } from "../../../features/import-v2/packages/is-committed-event.ts";
import { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { EventStoreReader } from "../../event-store/event-store-reader.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import { type InterruptedDelete, scanForInterruptedDeletes } from "../deletion/deletion-state.ts";
import { findFormerDatastores, isWithoutTraces } from "./datastore-traces.ts";
import { requireSoundTable } from "./require-sound-table.ts";
import { EVENT_STORE_DATABASE } from "./running-datastore-mutations.ts";
import type { DatastoreDirEntry, DeleteOperation } from "./select-orphans.ts";

/**
 * The context service and the database infrastructure can both be absent, which the methods below
 * answer with nothing to do where they use them directly.
 */
type AccessServices = Pick<DatastoreServices, "contextService" | "dbInfra" | "logger">;

/** The latest deletions are looked at; what older ones have left open stays so. */
const MAX_DELETE_OPERATIONS = 500;

/** Through which the upkeep of a vault's storage learns what belongs to a datastore and what is left over. */
export class ReconcilerAccess {
  readonly #services: AccessServices;
  readonly #toasts: Pick<ToastPublisher, "warning">;

  constructor(services: AccessServices, toasts: Pick<ToastPublisher, "warning">) {
    this.#services = services;
    this.#toasts = toasts;
  }

  /** Also those that are being deleted. Fails rather than giving too few: what belongs to no datastore is removed. */
  async readLiveDatastoreGuids(vaultId: string): Promise<ReadonlySet<string>> {
    const { connect, databasePath } = await openUserVault(vaultId, this.#services);
    // Opening gives the path before there is a connection, so a database with known damage is
    // turned down without being touched.
    if (isKnownToBeDamaged(databasePath)) throw new Error("The vault's database is damaged");
    const vault = connect();
    // A damaged index can leave out rows without any error. Each guid lost that way would make the
    // folder of a living datastore look like an orphan.
    requireSoundTable(vault, "datastore");
    const datastores = vault.all<{ guid: string }>("SELECT guid FROM datastore");
    return new Set(datastores.map(({ guid }) => guid));
  }

  /**
   * Passes on just those deletions that are no longer retried by themselves; the others that were
   * interrupted are left out.
   */
  async scanCappedInterruptedDeletes(vaultId: string): Promise<readonly InterruptedDelete[]> {
    return scanForInterruptedDeletes(await this.#connect(vaultId)).capped;
  }

  /** Tells the user, who alone can have these deletions tried again. */
  surfaceCappedDeletes(vaultId: string, capped: readonly InterruptedDelete[]): void {
    const [first] = capped;
    // With nothing to report there is neither a log entry nor a message.
    if (!first) return;
    const datastoreIds = capped.map(({ _id }) => _id);
    this.#services.logger.warn("[DatastoreSubsystem] Interrupted deletes wait for the user", {
      vaultId,
      datastoreIds,
    });
    // A single deletion is named, as in “Mail”; three of them become "3 datastores".
    const what = capped.length === 1 ? `“${first.name}”` : `${capped.length} datastores`;
    this.#toasts.warning(`Deleting ${what} could not be finished. Delete again to go on.`);
  }

  async listDatastoreDirEntries(vaultId: string): Promise<DatastoreDirEntry[]> {
    const files = await this.buildReconcilerFileSystemApi();
    const folder = datastoresUri(vaultId);
    // No file system, no user or no folder all give an empty list, which leads to no removal.
    if (!files || !(await files.exists(folder))) return [];
    const items = await files.listDirectoryDetailed(folder);
    // Whatever isn't a directory is reported as a file, so the type has just two values for those
    // who choose the orphans.
    return items.map(({ name, type, modifiedAt }) => ({
      name,
      type: type === "directory" ? "directory" : "file",
      modifiedAt,
    }));
  }

  /**
   * Leaves out the folders whose imports the vault's database may never have known, after its loss or because the folder
   * comes from another vault: they can be the only copy.
   */
  async withoutOnlyCopies(vaultId: string, names: readonly string[]): Promise<string[]> {
    const files = await this.buildReconcilerFileSystemApi();
    const vault = await this.#connect(vaultId);
    // A vault without traces can't tell a deleted datastore from one it never knew, so no folder
    // is released.
    if (!files || isWithoutTraces(vault)) return [];
    // Checked before the kept folders are read: a name that damage hides from that list would lose
    // its protection.
    requireSoundTable(vault, "vault_settings");
    const kept = new Set(listKeptDatastoreFolders(vault));
    const former = findFormerDatastores(vault, names);
    const removable: string[] = [];
    for (const name of names) {
      if (kept.has(name)) continue;
      // The search for events works on paths of the disk, not on vault addresses.
      const folder = await files.resolveToPhysicalPath(`${datastoresUri(vaultId)}/${name}`);
      // A datastore that the vault knew and no longer has may go without a look at its files. Any
      // other folder may go only if it holds no committed event, as with an import that broke off.
      if (former.has(name) || !(await holdsCommittedEvent(folder))) removable.push(name);
    }
    return removable;
  }

  /**
   * True only when the folder is known to be gone. Errors don't reach the caller, so one stubborn
   * folder need not end a pass.
   */
  async deleteOrphanDatastoreDir(vaultId: string, name: string): Promise<boolean> {
    const { logger } = this.#services;
    const details = { vaultId, datastoreGuid: name };
    try {
      const files = await this.buildReconcilerFileSystemApi();
      if (!files) return false;
      const options = { recursive: true, force: true, maxRetries: 3, retryDelay: 100 };
      const folder = `${datastoresUri(vaultId)}/${name}`;
      // What counts is the check afterwards that the folder is absent, not that the call came back
      // without an error. A file that is briefly in use gets up to three more tries.
      const { verifiedAbsent, error } = await files.deleteDirectoryVerified(folder, options);
      if (verifiedAbsent) {
        logger.info("[DatastoreSubsystem] Reclaimed orphan datastore directory", details);
      } else {
        logger.warn("[DatastoreSubsystem] Orphan datastore directory not verified absent", {
          ...details,
          error: error?.message,
        });
      }
      return verifiedAbsent;
    } catch (error) {
      const failure = { ...details, error: messageOf(error) };
      logger.warn("[DatastoreSubsystem] Failed to reclaim orphan datastore directory", failure);
      return false;
    }
  }

  /**
   * The event store is asked by the name of the vault's database, not by the bare id. Unlike a
   * failed deletion of a folder, an error here goes on to the caller.
   */
  listDeleteOperations(vaultId: string): DeleteOperation[] {
    const eventStore = this.#services.dbInfra?.connectionManager.getConnection(EVENT_STORE_DATABASE);
    if (!eventStore) return [];
    return new EventStoreReader(eventStore.raw).listOperations({
      type: "datastore.delete",
      vault_id: vaultDatabaseName(vaultId),
      limit: MAX_DELETE_OPERATIONS,
    });
  }

  /**
   * The answer is built from a set, so a guid that was given twice appears once.
   */
  async onlyFormerDatastores(vaultId: string, guids: readonly string[]): Promise<string[]> {
    return [...findFormerDatastores(await this.#connect(vaultId), guids)];
  }

  /** As the active user, since the application itself may not touch what lies in vaults. */
  async buildReconcilerFileSystemApi(): Promise<FileSystemAPI | undefined> {
    const files = findService(ServiceTokens.FileSystemInfra);
    const context = await this.#services.contextService?.getActiveUserContext();
    // Undefined if the file system or the user is missing, and callers then do nothing. The
    // context is fetched on each call, so a change of user takes effect with the next one.
    return files && context && new FileSystemAPI(context, files);
  }

  async #connect(vaultId: string): Promise<QueryConnection> {
    return (await openUserVault(vaultId, this.#services)).connect();
  }
}

function datastoresUri(vaultId: string): string {
  return `vault://${vaultDatabaseName(vaultId)}/datastores`;
}

/**
 * Stops at the first committed event, as one is enough to keep the folder. A folder without any
 * events gives false.
 */
async function holdsCommittedEvent(datastoreDir: string): Promise<boolean> {
  for (const sequence of await listEventSequences(datastoreDir)) {
    if (await isCommittedEvent(datastoreDir, sequence)) return true;
  }
  return false;
}
