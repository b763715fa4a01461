import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import type { QueryConnection } from "../connection/query-connection.ts";

const KEY_PREFIX = "kept_datastore_folder:";

/** Whether a row of `vault_settings` notes such a folder, whose name is its value. */
export const isKeptFolder = ({ key }: { readonly key: string }): boolean => key.startsWith(KEY_PREFIX);

/** The names of all datastore folders in a vault's data folder. */
export async function listDatastoreFolders(dataFolder: string): Promise<string[]> {
  try {
    const entries = await readdir(join(dataFolder, "datastores"), { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return [];
    throw error;
  }
}

/**
 * Notes datastore folders that the vault's database does not know, so that tidying up leaves them alone: after the
 * loss of a database they hold the only copy of what was imported.
 */
export function keepDatastoreFolders(vault: QueryConnection, names: readonly string[]): void {
  for (const name of names) {
    vault.run("INSERT OR IGNORE INTO vault_settings (key, value) VALUES (?, ?)", KEY_PREFIX + name, name);
  }
}

/** Those of them that belong to no datastore of the vault. */
export function keepUnknownFolders(vault: QueryConnection, names: readonly string[]): void {
  const datastores = vault.all<{ guid: string }>("SELECT guid FROM datastore");
  const known = new Set(datastores.map(({ guid }) => guid));
  keepDatastoreFolders(
    vault,
    names.filter((name) => !known.has(name)),
  );
}

/** Lets the folder go with its datastore again. */
export function releaseDatastoreFolder(vault: QueryConnection, name: string): void {
  vault.run("DELETE FROM vault_settings WHERE key = ?", KEY_PREFIX + name);
}

export function listKeptDatastoreFolders(vault: QueryConnection): string[] {
  return vault
    .all<{ name: string }>("SELECT value AS name FROM vault_settings WHERE key GLOB ?", `${KEY_PREFIX}*`)
    .map(({ name }) => name);
}

export interface DeletedDatastore {
  readonly guid: string;
  readonly name: string | null;
}

/** Their folders may still be there: they were to stay, could not be removed, or lay on a drive that was away. */
export function listDeletedDatastores(vault: QueryConnection): DeletedDatastore[] {
  return vault.all<DeletedDatastore>(
    `SELECT datastore_guid AS guid, max(iif(json_valid(metadata), metadata ->> 'datastoreName', NULL)) AS name
     FROM event_delete WHERE datastore_guid NOT IN (SELECT guid FROM datastore)
     GROUP BY datastore_guid`,
  );
}

/**
 * Kept folders whose datastore the vault seems to have lost with an earlier database. Those of deleted datastores, whose
 * files were to stay, are none of them.
 */
export function listLostDatastoreFolders(vault: QueryConnection): string[] {
  const deleted = vault.all<{ guid: string }>("SELECT datastore_guid AS guid FROM event_delete");
  const known = new Set(deleted.map(({ guid }) => guid));
  return listKeptDatastoreFolders(vault).filter((name) => !known.has(name));
}

/** All whose folders are the vault's as far as its database knows. Those of other vaults may lie beside them. */
export function listOwnDatastores(vault: QueryConnection): string[] {
  const datastores = vault.all<{ guid: string }>(
    `SELECT guid FROM datastore UNION SELECT datastore_guid FROM event_import
     UNION SELECT datastore_guid FROM event_delete`,
  );
  return datastores.map(({ guid }) => guid);
}
