/*
 * Reduces datastore metadata to one value per key, and lets datastores record and look up the
 * source they came from. Versions 16 and 23 share one deletion but keep opposite ends: the first
 * row, then the last. In both, duplicates go before the unique index is created, which would fail
 * on them.
 */
import type { QueryConnection } from "../../../connection/query-connection.ts";
import { addMissingColumns } from "../../../migration/table-changes.ts";
import { defineVaultMigration } from "../define-vault-migration.ts";
import { analyze } from "../schema-changes.ts";

export const keepFirstDatastoreMetadata = defineVaultMigration({
  version: 16,
  description: "One value for each key of a datastore",
  up(connection) {
    keepOneValuePerKey(connection, "min");
    connection.run(
      "CREATE UNIQUE INDEX IF NOT EXISTS idx_datastore_metadata_pk ON datastore_metadata(datastore, key)",
    );
  },
});

export const addDatastoreSources = defineVaultMigration({
  version: 17,
  description: "Datastores know the source that they were imported from",
  up(connection) {
    addMissingColumns(connection, "datastore", ["source_domain TEXT", "source_uri TEXT"]);
  },
});

export const keepLastDatastoreMetadata = defineVaultMigration({
  version: 23,
  description: "The latest value for each key of a datastore",
  up(connection) {
    keepOneValuePerKey(connection, "max");
    // Dropped and created without IF NOT EXISTS, so an older index of that name can't survive in
    // another form.
    connection.run("DROP INDEX IF EXISTS idx_datastore_metadata_pk");
    connection.run("CREATE UNIQUE INDEX idx_datastore_metadata_pk ON datastore_metadata(datastore, key)");
    analyze(connection, "datastore_metadata");
  },
});

export const indexDatastoreSources = defineVaultMigration({
  version: 28,
  description: "Index for finding the datastore of a source",
  up: createDatastoreSourceIndex,
});

export function createDatastoreSourceIndex(connection: QueryConnection): void {
  // With the domain first, the index serves a search by domain alone or by both columns, but not
  // by uri alone.
  connection.run(
    "CREATE INDEX IF NOT EXISTS idx_datastore_source_uri ON datastore(source_domain, source_uri)",
  );
  analyze(connection, "datastore");
}

function keepOneValuePerKey(connection: QueryConnection, chosen: "min" | "max"): void {
  // If rows 4 and 9 share datastore and key, "min" keeps 4 and "max" keeps 9. A key with a single
  // row is its own minimum and maximum, so it stays.
  connection.run(`
    DELETE FROM datastore_metadata
    WHERE rowid NOT IN (SELECT ${chosen}(rowid) FROM datastore_metadata GROUP BY datastore, key)`);
}
