import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type { ImportVault } from "./import-vaults.ts";

export interface TargetDatastore {
  readonly id: number;
  readonly guid: string;
  readonly name: string;
  readonly datasourceName: string | null;
}

/** What a request leaves out about the datastore that it is to change. */
export function describeTarget(
  { id, guid, name }: TargetDatastore,
  { datastoreName, metadata }: ImportInput,
): Pick<ImportInput, "datastoreId" | "datastoreName" | "metadata"> {
  return {
    datastoreId: guid,
    datastoreName: datastoreName || name,
    metadata: {
      ...metadata,
      resolvedDatastoreNumericId: id,
      resolvedDatastoreGuid: guid,
      resolvedDatastoreName: name,
    },
  };
}

/** Fails for a datastore that an import can't change any more. */
export function findTargetDatastore(vault: ImportVault, guid: string): TargetDatastore {
  const datastore = vault.connect().get<TargetDatastore & { readonly status: string }>(
    `SELECT datastore._id AS id, datastore.guid, datastore.name, datastore.status, datasource.name AS datasourceName
     FROM datastore LEFT JOIN datasource ON datasource._id = datastore.datasource
     WHERE datastore.guid = ?`,
    guid,
  );
  if (!datastore) throw new Error("The datastore to update no longer exists.");
  if (datastore.status === "deleting") throw new Error(`"${datastore.name}" is being deleted.`);
  return datastore;
}

/** What one of the imports has made that the request is to join. */
export function findMadeDatastore(
  vault: ImportVault,
  { datastoreId, metadata }: ImportInput,
): TargetDatastore | undefined {
  if (datastoreId || !metadata?.joins?.length) return undefined;
  const made = vault.connect().get<{ guid: string }>(
    `SELECT guid FROM datastore
     WHERE guid IN (SELECT value FROM json_each(?)) AND status = 'active' ORDER BY _id LIMIT 1`,
    JSON.stringify(metadata.joins),
  );
  return made && findTargetDatastore(vault, made.guid);
}
