import { access } from "node:fs/promises";
import { join } from "node:path";
import {
  listDatastoreFolders,
  listDeletedDatastores,
} from "../../../database/vault/kept-datastore-folders.ts";
import { openUserVault, type UserVault } from "../../../database/vault/open-user-vault.ts";
import { mapConcurrently } from "../../../libs/map-concurrently.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { DatastoreService } from "../datastore-service.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import type { PackageWorker } from "../packages/package-worker.ts";
import { listAllDatastores, locateForThread } from "../retention/prune-services.ts";
import type { MeasureStorageRequest, StorageUse } from "./storage-records.ts";

const DATASTORES_AT_ONCE = 2;
const LINK_PREVIEWS = `SELECT (SELECT count(*) FROM link_preview) AS count,
  (SELECT ifnull(sum(byte_size), 0) FROM link_preview_resource) AS pictureBytes`;

export interface StorageUseServices extends DatastoreServices {
  readonly datastores: Pick<DatastoreService, "listDatastores">;
  readonly worker: PackageWorker;
}

/** Tells what the vaults take on the disk, and what of that could go. Only reads. */
export class StorageUses {
  readonly #services: StorageUseServices;

  constructor(services: StorageUseServices) {
    this.#services = services;
  }

  readonly measure = async ({ vaultId, datastoreGuid }: MeasureStorageRequest): Promise<StorageUse> => {
    const { datastores, logger, worker } = this.#services;
    const vault = await openUserVault(vaultId, this.#services);
    const all = await listAllDatastores(datastores, vault.id);
    const wanted = datastoreGuid ? all.filter(({ guid }) => guid === datastoreGuid) : all;
    const databases = await worker.run("measureDatabases", vault.databasePath);
    const measured = await mapConcurrently(wanted, DATASTORES_AT_ONCE, async (datastore) => {
      const { guid, name } = datastore;
      try {
        // Whatever lies on a drive that is away would count as nothing.
        await access(vault.path);
        return { guid, name, ...(await worker.run("measureDatastore", locateForThread(vault, datastore))) };
      } catch (error) {
        const details = { vaultId, datastoreGuid: guid, error: messageOf(error) };
        logger.warn("The files of a datastore could not be measured", details);
        return undefined;
      }
    });
    const found = measured.filter((datastore) => datastore !== undefined);
    const linkPreviews = vault.connect().get<StorageUse["linkPreviews"]>(LINK_PREVIEWS)!;
    return {
      ...databases,
      // Of a single datastore, nobody wants to know what others have left.
      deletedDatastores: datastoreGuid ? [] : await this.#measureKeptFolders(vault),
      linkPreviews,
      datastores: found,
      failedCount: measured.length - found.length,
    };
  };

  async #measureKeptFolders({ connect, path }: UserVault): Promise<StorageUse["deletedDatastores"]> {
    const folders = await listDatastoreFolders(path);
    const kept = listDeletedDatastores(connect()).filter(({ guid }) => folders.includes(guid));
    return mapConcurrently(kept, DATASTORES_AT_ONCE, async (datastore) => {
      const folder = join(path, "datastores", datastore.guid);
      return { ...datastore, bytes: await this.#services.worker.run("measureFolder", folder) };
    });
  }
}
