/*
 * Keeps text notes in two tables: `datastore_metadata_keys` gives each key text an `_id`, and
 * `datastore_metadata` holds the value under the datastore and that `_id`. Reading, writing and
 * removing go through a `QueryConnection`, which the raw variant wraps around a plain database
 * handle. Listing by prefix queries the handle directly.
 */
import type Database from "better-sqlite3";
import { QueryConnection } from "../../database/connection/query-connection.ts";

/** Notes on single datastores, each a text under a key. They go with their datastore. */
export interface DatastoreMetadataKv {
  read(datastoreId: number, key: string): string | null;
  write(datastoreId: number, key: string, value: string): void;
  remove(datastoreId: number, key: string): void;
}

export function createQueryBuilderDatastoreMetadataKv(vault: QueryConnection): DatastoreMetadataKv {
  return {
    read(datastoreId, key) {
      const row = vault.get<{ value: unknown }>(
        `SELECT value FROM datastore_metadata
         JOIN datastore_metadata_keys ON datastore_metadata_keys._id = datastore_metadata.key
         WHERE datastore = ? AND datastore_metadata_keys.key = ?`,
        datastoreId,
        key,
      );
      // Null stands both for a missing note and for a stored value that is not text.
      return typeof row?.value === "string" ? row.value : null;
    },
    write(datastoreId, key, value) {
      // Has to come first: the statement below takes the `_id` from this row. A key that exists
      // already is left as it is.
      vault.run("INSERT OR IGNORE INTO datastore_metadata_keys (key) VALUES (?)", key);
      const { changes } = vault.run(
        `INSERT INTO datastore_metadata (datastore, key, value)
         SELECT ?, _id, ? FROM datastore_metadata_keys WHERE key = ?
         ON CONFLICT (datastore, key) DO UPDATE SET value = excluded.value`,
        datastoreId,
        value,
        key,
      );
      // An insert and an update both count as one change, so zero means the `SELECT` found no key.
      if (changes === 0) throw new Error(`DatastoreMetadataKv: key "${key}" is missing after its upsert`);
    },
    remove(datastoreId, key) {
      // The key's own row stays, as other datastores may use it. For an unknown key the subquery
      // gives NULL, which equals nothing, so no row is deleted.
      vault.run(
        `DELETE FROM datastore_metadata
         WHERE datastore = ? AND key = (SELECT _id FROM datastore_metadata_keys WHERE key = ?)`,
        datastoreId,
        key,
      );
    },
  };
}

export function createRawDatastoreMetadataKv(vault: Database.Database): DatastoreMetadataKv {
  return createQueryBuilderDatastoreMetadataKv(new QueryConnection(vault));
}

export function listDatastoreMetadataByPrefix(
  vault: Database.Database,
  datastoreId: number,
  prefix: string,
): { readonly key: string; readonly value: string }[] {
  // SQLite's `substr` counts characters while `length` in JavaScript counts UTF-16 units, hence
  // the spread: an emoji counts as 1, not 2.
  return vault
    .prepare<[number, number, string], { key: string; value: string }>(
      `SELECT datastore_metadata_keys.key, value FROM datastore_metadata
       JOIN datastore_metadata_keys ON datastore_metadata_keys._id = datastore_metadata.key
       WHERE datastore = ? AND substr(datastore_metadata_keys.key, 1, ?) = ? AND typeof(value) = 'text'`,
    )
    .all(datastoreId, [...prefix].length, prefix);
}
