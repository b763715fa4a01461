/*
 * Removes leftover files of a vault at the user's request: folders of deleted datastores, and old
 * databases that another has replaced. Both methods open the vault, make their own list of what
 * may go, and take from it what the request names too. What cannot be removed is counted in
 * `failedCount`, and the loop goes on with the next one.
 */
import { unlinkWithRetry } from "../../../core/platform/delete-with-retry.ts";
import {
  listDatastoreFolders,
  listDeletedDatastores,
  releaseDatastoreFolder,
} from "../../../database/vault/kept-datastore-folders.ts";
import { listOldDatabases } from "../../../database/vault/migration-backup-files.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import type { ReconcilerAccess } from "../maintenance/reconciler-access.ts";
import type { PackageWorker } from "../packages/package-worker.ts";
import type {
  DeleteKeptFilesRequest,
  DeleteKeptFilesResponse,
  DeleteReplacedRequest,
  DeleteReplacedResponse,
} from "../storage/storage-records.ts";

/** Files that have stayed when their datastores were deleted, or others took their places. Only the user lets them go. */
export class KeptFiles {
  readonly #services: DatastoreServices;
  readonly #access: Pick<ReconcilerAccess, "deleteOrphanDatastoreDir">;
  readonly #worker: PackageWorker;

  constructor(
    services: DatastoreServices,
    access: Pick<ReconcilerAccess, "deleteOrphanDatastoreDir">,
    worker: PackageWorker,
  ) {
    this.#services = services;
    this.#access = access;
    this.#worker = worker;
  }

  /** Whatever else the request names stays. */
  readonly delete = async ({
    vaultId,
    datastoreGuids,
  }: DeleteKeptFilesRequest): Promise<DeleteKeptFilesResponse> => {
    const vault = await openUserVault(vaultId, this.#services);
    const folders = await listDatastoreFolders(vault.path);
    const deleted = listDeletedDatastores(vault.connect());
    let failedCount = 0;
    for (const { guid } of deleted) {
      // A guid has to be named in the request, recorded as deleted and still have its folder.
      // Otherwise it is skipped and not counted as a failure.
      if (!datastoreGuids.includes(guid) || !folders.includes(guid)) continue;
      const isGone = await this.#access.deleteOrphanDatastoreDir(vault.id, guid);
      // The record is released after the folder is gone, not before: while the folder stays, so
      // does its record, and a later request can find both.
      if (isGone) await vault.write((connection) => releaseDatastoreFolder(connection, guid));
      else failedCount += 1;
    }
    return { failedCount };
  };

  /** Of the vault's own databases, those that others have replaced. As long as the present one is damaged, all stay. */
  readonly deleteReplaced = async ({
    vaultId,
    paths,
  }: DeleteReplacedRequest): Promise<DeleteReplacedResponse> => {
    const { databasePath } = await openUserVault(vaultId, this.#services);
    // Asked before the first file is touched. Any answer but `sound` throws, so nothing is deleted
    // then.
    if ((await this.#worker.run("examineVaultFile", databasePath)) !== "sound") {
      throw new Error(
        "The database that the vault uses now is damaged as well. The old ones may still help.",
      );
    }
    let failedCount = 0;
    // Goes through the vault's own list, not the request's paths: a path that is not among the old
    // databases is never unlinked.
    for (const path of listOldDatabases(databasePath)) {
      if (!paths.includes(path)) continue;
      try {
        await unlinkWithRetry(path);
      } catch (error) {
        const details = { vaultId, path, error: messageOf(error) };
        this.#services.logger.warn("A replaced database could not be deleted", details);
        failedCount += 1;
      }
    }
    return { failedCount };
  };
}
