import {
  listDatastoreFolders,
  listDeletedDatastores,
  releaseDatastoreFolder,
} from "../../../database/vault/kept-datastore-folders.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import type { ReconcilerAccess } from "../maintenance/reconciler-access.ts";
import type { DeleteKeptFilesRequest, DeleteKeptFilesResponse } from "../storage/storage-records.ts";

/** Files that have stayed when their datastores were deleted. */
export class KeptFiles {
  readonly #services: DatastoreServices;
  readonly #access: Pick<ReconcilerAccess, "deleteOrphanDatastoreDir">;

  constructor(services: DatastoreServices, access: Pick<ReconcilerAccess, "deleteOrphanDatastoreDir">) {
    this.#services = services;
    this.#access = access;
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
      if (!datastoreGuids.includes(guid) || !folders.includes(guid)) continue;
      const isGone = await this.#access.deleteOrphanDatastoreDir(vault.id, guid);
      if (isGone) await vault.write((connection) => releaseDatastoreFolder(connection, guid));
      else failedCount += 1;
    }
    return { failedCount };
  };
}
