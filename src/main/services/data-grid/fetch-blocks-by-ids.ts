import type { GetBlocksByIdsResponse } from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { VaultConnectionManager } from "../../database/connection/vault-connection-manager.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import { stripVaultPrefix, vaultDatabaseNames } from "../../database/vault-names.ts";
import { messageOf } from "../../libs/message-of.ts";
import { findSourceUids, loadBlocksBySourceUids } from "./queries/blocks-by-source-uids.ts";
import type { VaultReaders } from "./reader/vault-readers.ts";

export interface BlockFetchByIdsRequest {
  /** The vault to look in; without it, all vaults of the context. */
  readonly database?: string | undefined;
  /** The ids that the blocks have in their sources. */
  readonly ids: readonly string[];
  readonly pagination?: { readonly offset?: number; readonly limit?: number } | undefined;
  readonly context: ExecutionContext;
  readonly dbInfra: DatabaseInfrastructure;
  readonly logger?: NamedLogger;
  /** Read in their threads. Without them the shared connections serve, which suits a few blocks only. */
  readonly readers?: VaultReaders;
  readonly connectionManager?: VaultConnectionManager;
}

export type BlockFetchByIdsResult = GetBlocksByIdsResponse;

type VaultRecord = ExecutionContext["vaults"][number];

/** Finds blocks by the ids of their sources. A block that several vaults have comes from the first of them. */
export async function fetchBlocksByIds(request: BlockFetchByIdsRequest): Promise<BlockFetchByIdsResult> {
  const { database, pagination = {}, context } = request;
  const ids = [...new Set(request.ids)];
  const queryOffset = Math.max(pagination.offset ?? 0, 0);
  if (ids.length === 0) {
    return { data: [], totalCount: 0, hasMore: false, queryOffset, missingIds: [] };
  }
  const vaults = database === undefined ? context.vaults : [findVault(context, database)];
  const vaultsById = await locate(request, vaults, ids);
  const found = ids.filter((id) => vaultsById.has(id));
  const end = pagination.limit === undefined ? found.length : queryOffset + Math.max(pagination.limit, 0);
  const page = found.slice(queryOffset, end);
  return {
    data: await load(request, vaultsById, page),
    totalCount: found.length,
    hasMore: end < found.length,
    queryOffset,
    missingIds: ids.filter((id) => !vaultsById.has(id)),
  };
}

function findVault({ vaults }: ExecutionContext, database: string): VaultRecord {
  const vaultId = stripVaultPrefix(database);
  const vault = vaults.find(({ id }) => id === vaultId || id === database);
  if (!vault) throw new Error(`Access denied to vault: ${vaultId}`);
  return vault;
}

/** The vault of each id that is found. */
async function locate(
  request: BlockFetchByIdsRequest,
  vaults: readonly VaultRecord[],
  ids: readonly string[],
): Promise<Map<string, VaultRecord>> {
  const log = request.logger ?? OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");
  const isSearch = request.database === undefined;
  if (isSearch) {
    const counts = { vaultCount: vaults.length, idsCount: ids.length };
    log.debug("[block-fetch-by-ids] Multi-vault search", counts);
  }
  const vaultsById = new Map<string, VaultRecord>();
  for (const vault of vaults) {
    const remaining = ids.filter((id) => !vaultsById.has(id));
    if (remaining.length === 0) break;
    try {
      const found = await createVaultReader(request, vault).find(remaining);
      for (const id of found) vaultsById.set(id, vault);
      log.debug("[block-fetch-by-ids] Vault search complete", { vaultId: vault.id, found: found.length });
    } catch (error) {
      if (!isSearch) throw error;
      const failure = { vaultId: vault.id, error: messageOf(error) };
      log.warn("[block-fetch-by-ids] Failed to query vault", failure);
    }
  }
  return vaultsById;
}

async function load(
  request: BlockFetchByIdsRequest,
  vaultsById: ReadonlyMap<string, VaultRecord>,
  page: readonly string[],
): Promise<UiBlock[]> {
  const blocks = new Map<string, UiBlock>();
  for (const [vault, ids] of Map.groupBy(page, (id) => vaultsById.get(id)!)) {
    for (const block of await createVaultReader(request, vault).load(ids)) blocks.set(block.sourceUid, block);
  }
  return page.flatMap((id) => blocks.get(id) ?? []);
}

function createVaultReader(
  { dbInfra, readers, connectionManager = VaultConnectionManager.getInstance() }: BlockFetchByIdsRequest,
  { id }: VaultRecord,
) {
  const path = dbInfra.connectionManager.getDatabasePath(vaultDatabaseNames(id).blocks);
  return {
    find: async (ids: readonly string[]) =>
      readers
        ? readers.read(path, "sourceUids", ids)
        : findSourceUids(connectionManager.getConnection(path), ids),
    load: async (ids: readonly string[]) =>
      readers
        ? readers.read(path, "blocksBySourceUids", ids)
        : loadBlocksBySourceUids(connectionManager.getConnection(path), ids),
  };
}
