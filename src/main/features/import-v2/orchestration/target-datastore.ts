import type { ImportVault } from "./import-vaults.ts";

export interface TargetDatastore {
  readonly id: number;
  readonly name: string;
  readonly datasourceName: string | null;
}

/** Fails for a datastore that an import can't change any more. */
export function findTargetDatastore(vault: ImportVault, guid: string): TargetDatastore {
  const datastore = vault.connect().get<TargetDatastore & { readonly status: string }>(
    `SELECT datastore._id AS id, datastore.name, datastore.status, datasource.name AS datasourceName
     FROM datastore LEFT JOIN datasource ON datasource._id = datastore.datasource
     WHERE datastore.guid = ?`,
    guid,
  );
  if (!datastore) throw new Error("The datastore to update no longer exists.");
  if (datastore.status === "deleting") throw new Error(`"${datastore.name}" is being deleted.`);
  return datastore;
}
