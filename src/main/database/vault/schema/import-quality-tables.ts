/*
 * Defines the table for the results of import analyses, one row for each `correlation_id`; grade,
 * scores and warnings may be missing.
 */
import type { TableDefinition } from "../../tables/table-definition.ts";
import { INTEGER, REQUIRED_TEXT, ROW_ID, TEXT, UNIQUE_TEXT } from "./columns.ts";

/**
 * An insert that leaves out `analyzed_at` gets SQLite's current time, as UTC text to the second.
 */
export const importQuality: TableDefinition = {
  name: "import_quality",
  columns: {
    id: ROW_ID,
    correlation_id: UNIQUE_TEXT,
    vault_id: REQUIRED_TEXT,
    datastore_guid: REQUIRED_TEXT,
    event_sequence: INTEGER,
    datasource_name: REQUIRED_TEXT,
    analysis_type: REQUIRED_TEXT,
    overall_grade: TEXT,
    dimensional_scores: TEXT,
    category_labels: TEXT,
    raw_comparison_data: TEXT,
    warnings: TEXT,
    analyzed_at: { type: "TEXT", notNull: true, defaultExpression: "datetime('now')" },
  },
  indexes: { idx_import_quality_vault_datastore: ["vault_id", "datastore_guid"] },
};
