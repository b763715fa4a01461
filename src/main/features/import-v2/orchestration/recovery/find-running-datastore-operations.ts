import type Database from "better-sqlite3";
import { parseRecord, recordOf } from "../../../../../../shared/values.ts";
import { stripVaultPrefix, toVaultId } from "../../../../database/vault-names.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { Operation } from "../../../../services/event-store/event-store-row.ts";

/** Something that changes a datastore and has not come to its end, as far as the event store knows. */
export interface RunningOperation {
  readonly operationType: string;
  /** The id of its import. */
  readonly correlation: string;
  readonly summary: string | null;
  readonly startedAt: number | null;
  readonly vaultId?: string;
  readonly datastoreId?: number;
  readonly datastoreGuid?: string;
  readonly datastoreName?: string;
  readonly datasourceName?: string;
  readonly inboxDispatched?: true;
}

export interface RunningOperations {
  readonly available: boolean;
  readonly conflicts: readonly RunningOperation[];
  readonly error?: string;
}

export interface RunningOperationFilter {
  readonly vaultId?: string;
  readonly operationTypes: readonly string[];
}

const VAULT_OF_OPERATION = `COALESCE(vault_id, CASE WHEN json_valid(data)
  THEN COALESCE(json_extract(data, '$.vaultId'), json_extract(data, '$.vault.id')) END)`;

/** The latest first. */
export function findRunningDatastoreOperations(
  eventStore: Database.Database | undefined,
  { vaultId, operationTypes }: RunningOperationFilter,
): RunningOperations {
  if (!eventStore) {
    return { available: false, conflicts: [], error: "eventstore.db raw connection is unavailable" };
  }
  try {
    // An event may name the vault with or without its prefix.
    const vaultIds = vaultId === undefined ? null : [toVaultId(vaultId), stripVaultPrefix(vaultId)];
    const rows = eventStore
      .prepare<unknown[], Operation>(
        `SELECT * FROM operations
         WHERE status = 'running' AND type IN (SELECT value FROM json_each(:types))
           AND (:vaults IS NULL OR ${VAULT_OF_OPERATION} IN (SELECT value FROM json_each(:vaults)))
         ORDER BY started_at DESC`,
      )
      .all({ types: JSON.stringify(operationTypes), vaults: vaultIds && JSON.stringify(vaultIds) });
    return { available: true, conflicts: rows.map(toRunningOperation) };
  } catch (error) {
    return { available: false, conflicts: [], error: messageOf(error) };
  }
}

function toRunningOperation(row: Operation): RunningOperation {
  const data = parseRecord(row.data) ?? {};
  const datastore = recordOf(data.datastore);
  const result = recordOf(data.result);
  const vaultId = firstText(row.vault_id, data.vaultId, recordOf(data.vault).id);
  const datastoreId = [data.datastoreId, datastore._id, datastore.id, result.datastoreId].find(isNumber);
  const datastoreGuid = firstText(data.datastoreGuid, datastore.guid, result.datastoreGuid);
  const datastoreName = firstText(data.datastoreName, data.name, datastore.name, result.datastoreName);
  const datasourceName = firstText(data.datasourceName);
  // Earlier versions have not noted it. Of new sources, only the inbox's are imported without anybody's asking.
  const inboxDispatched = data.inboxDispatched || (row.type === "import" && data.priorityTier === "auto");
  return {
    operationType: row.type,
    correlation: row.correlation,
    summary: row.summary,
    startedAt: row.started_at,
    ...(vaultId !== undefined && { vaultId }),
    ...(datastoreId !== undefined && { datastoreId }),
    ...(datastoreGuid !== undefined && { datastoreGuid }),
    ...(datastoreName !== undefined && { datastoreName }),
    ...(datasourceName !== undefined && { datasourceName }),
    ...(inboxDispatched === true && { inboxDispatched }),
  };
}

function firstText(...values: readonly unknown[]): string | undefined {
  return values.find((value) => typeof value === "string");
}

function isNumber(value: unknown): value is number {
  return typeof value === "number";
}
