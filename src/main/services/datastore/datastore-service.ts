import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { DatabaseAPI } from "../../database/database-api.ts";
import { stripVaultPrefix } from "../../database/vault-names.ts";
import type { VaultSummary } from "../../filesystem/vaults/vault-service.ts";
import { messageOf } from "../../libs/message-of.ts";
import {
  type DatastoreListOptions,
  readDatastore,
  readDatastorePage,
  readDatastoresByGuid,
  readIcons,
  readShownMetadata,
} from "./datastore-queries.ts";
import type { DatastoreIconValue, DatastoreInfo, DatastoreListRow } from "./datastore-records.ts";
import type { DatastoreServices } from "./datastore-services.ts";
import { normalizeSourceUri } from "./normalize-source-uri.ts";

export interface DatastoreSource {
  readonly _id: number;
  readonly guid: string;
  readonly name: string;
  readonly datasourceName: string | null;
}

export type NameCheck =
  { readonly exists: false } | { readonly exists: true; readonly existingDatastoreId: number };

interface Lookup<Result> {
  /** What the lookup is for, as its log line says. */
  readonly purpose: string;
  readonly vaultId: string;
  /** The answer for a vault that the user may not enter, and after a failure. */
  readonly otherwise: Result;
  readonly details?: Record<string, unknown>;
  read(vault: QueryConnection): Result | Promise<Result>;
}

/** Through which everybody reads the datastores of a vault, and changes what the user may change of them. */
export class DatastoreService {
  readonly #services: DatastoreServices;

  constructor(services: DatastoreServices) {
    this.#services = services;
  }

  getDatastoreById(vaultId: string, id: number): Promise<DatastoreInfo | null> {
    return this.#look({
      purpose: "get datastore",
      vaultId,
      otherwise: null,
      details: { id },
      read: (vault) => readDatastore(vault, "_id", id),
    });
  }

  getDatastoreByGuid(vaultId: string, guid: string): Promise<DatastoreInfo | null> {
    return this.#look({
      purpose: "get datastore by GUID",
      vaultId,
      otherwise: null,
      details: { guid },
      read: (vault) => readDatastore(vault, "guid", guid),
    });
  }

  /** The most recently changed first, at most 100 at once. */
  listDatastores(vaultId: string, options: DatastoreListOptions = {}): Promise<DatastoreListRow[]> {
    return this.#look({
      purpose: "list datastores",
      vaultId,
      otherwise: [],
      read: (vault) => readDatastorePage(vault, options),
    });
  }

  /** Finds what was imported from this file or folder. */
  async findDatastoreBySourceUri(
    vaultId: string,
    sourceDomain: string,
    rawPath: string,
  ): Promise<DatastoreSource | null> {
    const sourceUri = normalizeSourceUri(rawPath);
    if (!sourceUri) return null;
    return this.#look({
      purpose: "find datastore by source URI",
      vaultId,
      otherwise: null,
      details: { sourceDomain },
      read: (vault) =>
        vault.get<DatastoreSource>(
          `SELECT datastore._id, datastore.guid, datastore.name, datasource.name AS datasourceName
           FROM datastore LEFT JOIN datasource ON datasource._id = datastore.datasource
           WHERE source_domain = ? AND source_uri = ? LIMIT 1`,
          sourceDomain,
          sourceUri,
        ) ?? null,
    });
  }

  findDatastoresByDatasource(
    vaultId: string,
    sourceDomain: string,
  ): Promise<{ guid: string; name: string }[]> {
    return this.#look({
      purpose: "find datastores by datasource",
      vaultId,
      otherwise: [],
      read: (vault) =>
        vault.all(
          "SELECT guid, name FROM datastore WHERE source_domain = ? ORDER BY mtime DESC",
          sourceDomain,
        ),
    });
  }

  /** Counts no blocks. Unlike the other lookups it fails when it cannot read. */
  async getDatastoresByGuids(vaultId: string, guids: readonly string[]): Promise<Map<string, DatastoreInfo>> {
    if (guids.length === 0) return new Map();
    try {
      return readDatastoresByGuid((await this.#databaseApi()).vault(stripVaultPrefix(vaultId)), guids);
    } catch (error) {
      const details = { vaultId, guids: guids.length, error: messageOf(error) };
      this.#services.logger.error("[DatastoreService] Failed to batch get datastores by GUIDs", details);
      throw new Error(`Batch datastore lookup failed: ${messageOf(error)}`, { cause: error });
    }
  }

  checkDatastoreNameUniqueness(vaultId: string, name: string): Promise<NameCheck> {
    return this.#look<NameCheck>({
      purpose: "check datastore name uniqueness",
      vaultId,
      otherwise: { exists: false },
      details: { name },
      read(vault) {
        const namesake = vault.get<{ _id: number }>(
          "SELECT _id FROM datastore WHERE LOWER(name) = LOWER(?) LIMIT 1",
          name,
        );
        return namesake ? { exists: true, existingDatastoreId: namesake._id } : { exists: false };
      },
    });
  }

  async getUserVaults(): Promise<VaultSummary[]> {
    const { logger, vaultService } = this.#services;
    try {
      const user = await DIContainer.getInstance().resolve(ServiceTokens.UserService).getActiveUser();
      if (user) return await vaultService.getUserVaults(user.id);
      logger.debug("[DatastoreService] No active user for vault lookup");
    } catch (error) {
      logger.warn("[DatastoreService] Failed to get user vaults", { error: messageOf(error) });
    }
    return [];
  }

  getMaterializedDatastoreMetadataMap(
    vault: QueryConnection,
    ids: readonly number[],
  ): Map<number, Record<string, unknown>> {
    return readShownMetadata(vault, ids);
  }

  getDatastoreIconMap(vault: QueryConnection, ids: readonly number[]): Map<number, DatastoreIconValue> {
    return readIcons(vault, ids);
  }

  async #look<Result>({ purpose, vaultId, otherwise, details, read }: Lookup<Result>): Promise<Result> {
    const { logger } = this.#services;
    try {
      const api = await this.#databaseApi();
      const bareId = stripVaultPrefix(vaultId);
      if (api.context.vaults.some(({ id }) => id === vaultId || id === bareId)) {
        return await read(api.vault(bareId));
      }
      logger.debug("[DatastoreService] Access denied to vault", { vaultId: bareId });
    } catch (error) {
      logger.error(`[DatastoreService] Failed to ${purpose}`, {
        vaultId,
        ...details,
        error: messageOf(error),
      });
    }
    return otherwise;
  }

  async #databaseApi(): Promise<DatabaseAPI> {
    const { contextService, dbInfra } = this.#services;
    if (!contextService) throw new Error("Context service not initialized");
    if (!dbInfra) throw new Error("Database infrastructure not initialized");
    return new DatabaseAPI(await contextService.getActiveUserContext(), dbInfra);
  }
}
