/*
 * Adds indexes that speed up deleting datastores, and later brings grown vaults to the schema of a
 * new one. The second step goes from tables to outdated indexes, then to new indexes, views and
 * search triggers, because each of these needs what comes before it or a name that has been freed.
 * Both steps end by analyzing tables, so that the planner knows of the new indexes.
 */
import type { QueryConnection } from "../../../connection/query-connection.ts";
import { hasTable } from "../../../migration/table-changes.ts";
import { BLOCK_FULL_TEXT_TRIGGERS } from "../../schema/block-full-text.ts";
import { createTable, createVaultIndexes, createVaultViews } from "../../schema/create-vault-schema.ts";
import {
  findOutdatedVaultIndexes,
  STORED_INDEXES,
  type StoredIndex,
} from "../../schema/outdated-vault-indexes.ts";
import { VAULT_TABLES } from "../../schema/vault-tables.ts";
import { defineVaultMigration } from "../define-vault-migration.ts";
import { analyze } from "../schema-changes.ts";
import { earlyFullTextStatements } from "./early-full-text.ts";

/** Where a deleted datastore is looked for, which would otherwise read each of these tables whole. */
const INDEXES_FOR_DELETION = {
  idx_datastore_datasource: "datastore(datasource)",
  idx_block_datastore: "block(datastore)",
  idx_block_root_id: "block(root_id)",
  idx_event_import_datastore: "event_import(datastore)",
  idx_event_update_datastore: "event_update(datastore)",
  idx_event_delete_datastore: "event_delete(datastore)",
  idx_event_reparse_datastore: "event_reparse(datastore)",
  idx_event_export_datastore: "event_export(datastore)",
};

export const indexDeletions = defineVaultMigration({
  version: 20,
  description: "Indexes for deleting datastores",
  up(connection) {
    for (const [index, columns] of Object.entries(INDEXES_FOR_DELETION)) {
      // The value already holds table and column in the form that SQL expects after ON, such as
      // "block(root_id)".
      connection.run(`CREATE INDEX IF NOT EXISTS ${index} ON ${columns}`);
    }
    // Cuts each value at its bracket: "block(root_id)" becomes "block". The eight indexes belong
    // to seven tables, as block has two, and the Set keeps it from being analyzed twice.
    const tables = Object.values(INDEXES_FOR_DELETION).map((columns) => columns.split("(")[0]!);
    analyze(connection, ...new Set(tables));
  },
});

/** Those of this version. Later tables come with steps of their own. */
const COMPLETED_TABLES: ReadonlySet<string> = new Set([
  "event_type",
  "block_date_types",
  "annotation_block_types",
  "annotation_mark_types",
  "schedule_type",
  "schedule_status",
  "datasource",
  "datastore",
  "datastore_metadata_keys",
  "datastore_metadata",
  "block",
  "block_dates",
  "annotation_block_index",
  "annotation_mark_index",
  "event",
  "event_import",
  "event_update",
  "event_rewind",
  "event_delete",
  "event_reparse",
  "event_export",
  "event_rehydration",
  "schedule",
  "tag",
  "tag_item_block",
  "tag_item_datastore",
  "block_tag_tombstone",
  "project",
  "project_scope_rule",
  "vault_collection",
  "vault_collection_item",
  "vault_collection_project",
  "discovery_scan",
  "discovery_provenance",
  "discovery_finding",
  "augmentation_jobs",
  "import_quality",
  "link_preview_resource",
  "link_preview",
  "inbox_candidate",
]);

/** Vaults that grew by migrations lacked what no earlier version had added for them. */
export const completeSchema = defineVaultMigration({
  version: 35,
  description: "Every vault has the tables and indexes of a new one",
  up(connection) {
    // The set only filters. The order of creation is that of VAULT_TABLES, so a new name in the
    // set has no effect unless a table there bears it.
    for (const table of VAULT_TABLES) if (COMPLETED_TABLES.has(table.name)) createTable(connection, table);
    // Compares the indexes that the database itself has stored, read after the tables were
    // completed. The outdated ones must go before createVaultIndexes runs, as their names would
    // still be taken.
    const outdated = findOutdatedVaultIndexes(connection.all<StoredIndex>(STORED_INDEXES));
    for (const index of outdated) connection.run(`DROP INDEX IF EXISTS ${index}`);
    createVaultIndexes(connection);
    createVaultViews(connection);
    // The triggers write to the search table, so a vault without one gets none. Otherwise the next
    // change to a block would fail.
    if (hasTable(connection, "fts_block")) replaceFullTextTriggers(connection);
    analyze(connection, "block");
  },
});

function replaceFullTextTriggers(connection: QueryConnection): void {
  // Dropped first, since a trigger can't be redefined while its name exists.
  for (const trigger of BLOCK_FULL_TEXT_TRIGGERS) connection.run(`DROP TRIGGER IF EXISTS ${trigger}`);
  const statements = earlyFullTextStatements(["content", "property_text"]);
  // The list also holds statements other than triggers. Passing over them leaves the search table
  // and its content as they are. The test is on the very start of the text, so a statement with
  // leading blanks would be skipped.
  for (const statement of statements) if (statement.startsWith("CREATE TRIGGER")) connection.run(statement);
}
