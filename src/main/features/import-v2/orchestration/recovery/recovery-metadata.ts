import type { QueryConnection } from "../../../../database/connection/query-connection.ts";

/** How many scans of a vault, and how many repetitions that nobody asked for, may fail. */
export const RECOVERY_RETRY_CAP = 3;

export const RecoveryMetadataKey = {
  RETRY_COUNT: "import.recovery.retryCount",
  LAST_RETRY_IMPORT_ID: "import.recovery.lastRetryImportId",
  LAST_RETRY_AT: "import.recovery.lastRetryAt",
} as const;

/** How often each datastore's first import was repeated. Those that never were are missing. */
export function readRecoveryRetryCounts(
  vault: QueryConnection,
  datastoreIds: readonly number[],
): ReadonlyMap<number, number> {
  const texts = readValues(vault, datastoreIds, RecoveryMetadataKey.RETRY_COUNT);
  return new Map(texts.filter(([, text]) => /^\d+$/.test(text)).map(([id, text]) => [id, Number(text)]));
}

export function readLastRetryImportIds(
  vault: QueryConnection,
  datastoreIds: readonly number[],
): ReadonlyMap<number, string> {
  const importIds = readValues(vault, datastoreIds, RecoveryMetadataKey.LAST_RETRY_IMPORT_ID);
  return new Map(importIds.filter(([, importId]) => importId !== ""));
}

function readValues(
  vault: QueryConnection,
  datastoreIds: readonly number[],
  key: string,
): [datastoreId: number, value: string][] {
  if (datastoreIds.length === 0) return [];
  const rows = vault.all<{ datastore: number; value: string }>(
    `SELECT datastore, value FROM datastore_metadata
     JOIN datastore_metadata_keys ON datastore_metadata_keys._id = datastore_metadata.key
     WHERE datastore_metadata_keys.key = ? AND datastore IN (SELECT value FROM json_each(?))`,
    key,
    JSON.stringify(datastoreIds),
  );
  return rows.map(({ datastore, value }) => [datastore, String(value)]);
}
