/*
 * Creates the table that keeps the quality analysis of imports, one row for each correlation id,
 * with an index to find those of a datastore in a vault.
 */
import type { SchemaMigration } from "../../migration/schema-migration.ts";

const createImportQuality: SchemaMigration = {
  version: 1,
  name: "create_import_quality",
  isTransactional: true,
  up(connection) {
    // STRICT makes SQLite check the column types, which it otherwise does not enforce:
    // `event_sequence` takes 3 and the text "3", which becomes a number, but refuses "three".
    connection.run(`
      CREATE TABLE IF NOT EXISTS import_quality (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        correlation_id TEXT NOT NULL UNIQUE,
        vault_id TEXT NOT NULL,
        datastore_guid TEXT NOT NULL,
        event_sequence INTEGER,
        datasource_name TEXT NOT NULL,
        analysis_type TEXT NOT NULL,
        overall_grade TEXT,
        dimensional_scores TEXT,
        category_labels TEXT,
        raw_comparison_data TEXT,
        warnings TEXT,
        analyzed_at TEXT NOT NULL DEFAULT (datetime('now'))
      ) STRICT`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_import_quality_vault_datastore
      ON import_quality(vault_id, datastore_guid)`);
  },
};

export const fidelityMigrations: readonly SchemaMigration[] = [createImportQuality];
