import { DERIVED_TEXTS_SOURCE, explainFixedAccess } from "../../../../shared/augmentation/derived-sources.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { DatabaseAPI } from "../../database/database-api.ts";
import {
  type DatastoreRenaming,
  findNames,
  renameDatastore,
  updateDatastoreDescription,
} from "../../database/storage/datastore-lifecycle.ts";
import { IS_EMPTY_FAILURE } from "../../database/storage/is-empty-failure.ts";
import { openUserVault } from "../../database/vault/open-user-vault.ts";
import { stripVaultPrefix } from "../../database/vault-names.ts";
import { writeWithoutStalling } from "../../database/write-without-stalling.ts";
import type { VaultSummary } from "../../filesystem/vaults/vault-service.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { messageOf } from "../../libs/message-of.ts";
import { separateClosedTexts } from "../augmentation/texts/separate-closed-texts.ts";
import { createQueryBuilderDatastoreMetadataKv } from "./datastore-metadata-kv.ts";
import {
  type DatastoreKey,
  type DatastoreListOptions,
  findDatastoreOpenToAi,
  loadDatastoreMetadata,
  readDatastore,
  readDatastorePage,
  readDatastoresByGuid,
  readIcons,
} from "./datastore-queries.ts";
import {
  type AiAccess,
  type DatastoreIconValue,
  DatastoreIconValueSchema,
  type DatastoreInfo,
  type DatastoreListRow,
} from "./datastore-records.ts";
import type { DatastorePropertyUpdate } from "./datastore-requests.ts";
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

export interface Refusal {
  readonly success: false;
  readonly error: string;
}

export type Outcome = { readonly success: true } | Refusal;

export interface DescriptionChange {
  readonly success: true;
  readonly description: string;
  readonly oldDescription: string;
}

export type NormalizedPropertyUpdates =
  | {
      readonly success: true;
      readonly updates: readonly { readonly key: "icon"; readonly value: DatastoreIconValue | null }[];
    }
  | Refusal;

interface Lookup<Result> {
  /** What the log says when it fails. */
  readonly failure: string;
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
    const { logger } = this.#services;
    logger.debug("[DatastoreService] getDatastoreById called", { vaultId, id });
    return this.#look({
      failure: "Failed to get datastore",
      vaultId,
      otherwise: null,
      details: { id },
      async read(vault) {
        logger.debug("[DatastoreService] Querying datastore", { id });
        const datastore = await readDatastore(vault, { column: "_id", value: id });
        if (datastore) {
          const { name, blockCount } = datastore;
          logger.debug("[DatastoreService] Found datastore", { id, name, blockCount });
        } else logger.debug("[DatastoreService] Datastore not found", { id });
        return datastore;
      },
    });
  }

  getDatastoreByGuid(vaultId: string, guid: string): Promise<DatastoreInfo | null> {
    return this.#look({
      failure: "Failed to get datastore by GUID",
      vaultId,
      otherwise: null,
      details: { guid },
      read: (vault) => readDatastore(vault, { column: "guid", value: guid }),
    });
  }

  /** The most recently changed first, at most 100 at once. */
  listDatastores(vaultId: string, options: DatastoreListOptions = {}): Promise<DatastoreListRow[]> {
    return this.#look({
      failure: "Failed to list datastores",
      vaultId,
      otherwise: [],
      read: (vault) => readDatastorePage(vault, options),
    });
  }

  /** Finds what was imported from this file or folder, unless it is gone again or came to nothing. */
  async findDatastoreBySourceUri(
    vaultId: string,
    sourceDomain: string,
    rawPath: string,
  ): Promise<DatastoreSource | null> {
    const sourceUri = normalizeSourceUri(rawPath);
    if (!sourceUri) return null;
    return this.#look({
      failure: "Failed to find datastore by source URI",
      vaultId,
      otherwise: null,
      details: { sourceDomain },
      read: (vault) =>
        vault.get<DatastoreSource>(
          `SELECT datastore._id, datastore.guid, datastore.name, datasource.name AS datasourceName
           FROM datastore LEFT JOIN datasource ON datasource._id = datastore.datasource
           WHERE source_domain = ? AND source_uri = ? AND status IN ('active', 'pending')
           ORDER BY status = 'active' DESC, datastore._id DESC LIMIT 1`,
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
      failure: "Failed to find datastores by datasource",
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
      return readDatastoresByGuid((await openUserVault(vaultId, this.#services)).connect(), guids);
    } catch (error) {
      const details = { vaultId, guids: guids.length, error: messageOf(error) };
      this.#services.logger.error("[DatastoreService] Failed to batch get datastores by GUIDs", details);
      throw new Error(`Batch datastore lookup failed: ${messageOf(error)}`, { cause: error });
    }
  }

  checkDatastoreNameUniqueness(vaultId: string, name: string): Promise<NameCheck> {
    return this.#look<NameCheck>({
      failure: "Failed to check datastore name uniqueness",
      vaultId,
      otherwise: { exists: false },
      details: { name },
      read(vault) {
        const namesake = vault.get<{ _id: number }>(
          `SELECT _id FROM datastore WHERE LOWER(name) = LOWER(?) AND NOT ${IS_EMPTY_FAILURE} LIMIT 1`,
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
    return loadDatastoreMetadata(vault, ids);
  }

  getDatastoreIconMap(vault: QueryConnection, ids: readonly number[]): Map<number, DatastoreIconValue> {
    return readIcons(vault, ids);
  }

  /**
   * The `_id` of a datastore that agents and programs outside may know of. One that the user keeps away from the AI
   * is missing for them, and so is one that cannot be read.
   */
  findDatastoreOpenToAi(vaultId: string, key: DatastoreKey): Promise<number | null> {
    return this.#look({
      failure: "Failed to find out whether a datastore is open to the AI",
      vaultId,
      otherwise: null,
      read: (vault) => findDatastoreOpenToAi(vault, key),
    });
  }

  /** The datastore's own level: its datasource may be closed all the same. */
  getDatastoreAiAccess(vaultId: string, id: number): Promise<AiAccess | null> {
    return this.#look<AiAccess | null>({
      failure: "getDatastoreAiAccess failed",
      vaultId,
      otherwise: null,
      details: { id },
      read(vault) {
        const row = vault.get<{ level: string }>(
          "SELECT ai_access AS level FROM datastore WHERE _id = ?",
          id,
        );
        if (!row) return null;
        return row.level === "denied" ? "denied" : "allowed";
      },
    });
  }

  async renameDatastore(vaultId: string, id: number, newName: string): Promise<DatastoreRenaming> {
    const { logger } = this.#services;
    const name = newName.trim();
    if (!name) return refuse("Name cannot be empty");
    const access = await this.#openForChange("rename");
    if ("refusal" in access) return access.refusal;
    const result = await renameDatastore(access.api, { vaultId, datastoreId: id, newName: name });
    if (result.success) logger.info("[DatastoreService] Datastore renamed", { id, ...result });
    else
      logger.warn("[DatastoreService] Failed to rename datastore", {
        id,
        newName: name,
        error: result.error,
      });
    return result;
  }

  async updateDatastoreDescription(
    vaultId: string,
    id: number,
    description: string,
  ): Promise<DescriptionChange | Refusal> {
    const { logger } = this.#services;
    const access = await this.#openForChange("description update");
    if ("refusal" in access) return access.refusal;
    const result = await updateDatastoreDescription(access.api, { vaultId, datastoreId: id, description });
    if (!result.success) {
      logger.warn("[DatastoreService] Failed to update datastore description", { id, error: result.error });
      return result;
    }
    logger.info("[DatastoreService] Datastore description updated", { id });
    return { ...result, description };
  }

  async updateDatastoreProperties(
    vaultId: string,
    id: number,
    updates: readonly DatastorePropertyUpdate[],
  ): Promise<Outcome> {
    const details = { id, keys: updates.map(({ key }) => key) };
    return this.#change("property update", "updateDatastoreProperties", vaultId, details, (vault) => {
      if (!vault.get("SELECT 1 FROM datastore WHERE _id = ?", id)) return refuse("Datastore not found");
      const normalized = this.normalizeDatastorePropertyUpdates(updates);
      if (!normalized.success) return normalized;
      const metadata = createQueryBuilderDatastoreMetadataKv(vault);
      for (const { key, value } of normalized.updates) {
        if (value === null) metadata.remove(id, key);
        else metadata.write(id, key, value);
      }
      vault.run("UPDATE datastore SET mtime = ? WHERE _id = ?", Date.now(), id);
      this.#services.logger.info("[DatastoreService] Datastore properties updated", details);
      return { success: true };
    });
  }

  normalizeDatastorePropertyUpdates(updates: readonly DatastorePropertyUpdate[]): NormalizedPropertyUpdates {
    const [update] = updates;
    if (!update || updates.length > 1) return refuse("Expected exactly one datastore property update");
    const { key, value } = update;
    if (key !== "icon") return refuse(`Unsupported datastore property: ${key}`);
    const icon = DatastoreIconValueSchema.nullable().safeParse(value);
    if (icon.success) return { success: true, updates: [{ key, value: icon.data }] };
    return refuse("Icon value must be a valid lucide or emoji icon identifier");
  }

  setDatastoreAiAccess(vaultId: string, id: number, level: AiAccess): Promise<Outcome> {
    return this.#change("setAiAccess", "setDatastoreAiAccess", vaultId, { id }, (vault) => {
      const datastore = findNames(vault, id);
      if (!datastore) return refuse("Datastore not found");
      const obstacle = explainFixedAccess(datastore, level);
      if (obstacle) return refuse(obstacle);
      vault.run("UPDATE datastore SET ai_access = ?, mtime = ? WHERE _id = ?", level, Date.now(), id);
      separateClosedTexts(vault);
      this.#services.logger.info("[DatastoreService] Datastore AI access updated", { id, level });
      return { success: true };
    });
  }

  /** Also decides about the datastores that are imported from it later. */
  setDatasourceAiAccess(vaultId: string, datasourceId: number, level: AiAccess): Promise<Outcome> {
    const details = { datasourceId };
    return this.#change("setDatasourceAiAccess", "setDatasourceAiAccess", vaultId, details, (vault) => {
      const sql = "SELECT name FROM datasource WHERE _id = ?";
      const datasource = vault.get<{ name: string }>(sql, datasourceId);
      if (!datasource) return refuse("Datasource not found");
      const texts = { name: DERIVED_TEXTS_SOURCE, datasourceName: datasource.name };
      const obstacle = explainFixedAccess(texts, level);
      if (obstacle) return refuse(obstacle);
      vault.run("UPDATE datasource SET ai_access = ? WHERE _id = ?", level, datasourceId);
      separateClosedTexts(vault);
      this.#services.logger.info("[DatastoreService] Datasource AI access updated", { datasourceId, level });
      return { success: true };
    });
  }

  async #change(
    purpose: string,
    operation: string,
    vaultId: string,
    details: Record<string, unknown>,
    work: (vault: QueryConnection) => Outcome,
  ): Promise<Outcome> {
    const access = await this.#openForChange(purpose);
    if ("refusal" in access) return access.refusal;
    try {
      return await writeWithoutStalling(() => access.api.vault(stripVaultPrefix(vaultId)), work);
    } catch (error) {
      const message = messageOf(error) || "Update failed";
      this.#services.logger.error(`[DatastoreService] ${operation} failed`, { ...details, error: message });
      return refuse(message);
    }
  }

  async #openForChange(purpose: string): Promise<{ api: DatabaseAPI } | { refusal: Refusal }> {
    const { contextService, dbInfra, logger } = this.#services;
    if (!contextService || !dbInfra) {
      const missing = contextService ? "Database infrastructure" : "Context service";
      logger.error(`[DatastoreService] ${missing} not initialized for ${purpose}`);
      return { refusal: refuse("Services not initialized") };
    }
    try {
      return { api: new DatabaseAPI(await contextService.getActiveUserContext(), dbInfra) };
    } catch (error) {
      logger.warn(`[DatastoreService] No user context for ${purpose}`, { error: messageOf(error) });
      return { refusal: refuse("No user context") };
    }
  }

  async #look<Result>({ failure, vaultId, otherwise, details, read }: Lookup<Result>): Promise<Result> {
    const { logger } = this.#services;
    try {
      return await read((await openUserVault(vaultId, this.#services)).connect());
    } catch (error) {
      if (hasErrorCode(error, "VAULT_ACCESS_DENIED")) {
        logger.warn("[DatastoreService] Access denied to vault", { vaultId: stripVaultPrefix(vaultId) });
      } else {
        const failed = { vaultId, ...details, error: messageOf(error) };
        logger.error(`[DatastoreService] ${failure}`, failed);
      }
    }
    return otherwise;
  }
}

function refuse(error: string): Refusal {
  return { success: false, error };
}
