/*
 * Runs the declared schema against a connection, in separate steps for tables, indexes, views and
 * the full-text index, so that a caller can do them at different times. The tables come first,
 * since the other steps build on them. Nothing here opens a transaction: if a statement fails, the
 * earlier ones stay unless the caller rolls them back.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../connection/query-connection.ts";
import type { TableDefinition } from "../../tables/table-definition.ts";
import { buildCreateIndexSql, buildCreateTableSql } from "../../tables/table-sql.ts";
import { BLOCK_ENTRY_TRIGGERS } from "./block-entry.ts";
import { CREATE_BLOCK_FULL_TEXT } from "./block-full-text.ts";
import { dropBlockFullText } from "./drop-block-full-text.ts";
import { EVENT_TYPE_IDS } from "./event-tables.ts";
import { createGraphSchema } from "./graph-schema.ts";
import { EVENT_SEQUENCE_INDEXES, VAULT_INDEXES } from "./vault-indexes.ts";
import { VAULT_TABLES } from "./vault-tables.ts";
import { VAULT_VIEWS } from "./vault-views.ts";

export function createVaultTables(connection: QueryConnection): void {
  for (const table of VAULT_TABLES) createReportedTable(connection, table);
  // SQLite refuses a trigger on a table that doesn't exist, so these wait until all tables are
  // there.
  for (const trigger of BLOCK_ENTRY_TRIGGERS) connection.run(trigger);
  runAll(connection, EVENT_SEQUENCE_INDEXES);
  for (const [type, id] of Object.entries(EVENT_TYPE_IDS)) {
    // Running this again leaves existing rows as they are. A type that is already stored under
    // another number is skipped too, and keeps that number.
    connection.run("INSERT OR IGNORE INTO event_type (_id, type) VALUES (?, ?)", id, type);
  }
  createGraphSchema(connection);
}

/** The table with those of its indexes that its definition declares. */
export function createTable(connection: QueryConnection, table: TableDefinition): void {
  connection.run(buildCreateTableSql(table));
  for (const index of buildCreateIndexSql(table)) connection.run(index);
}

export function createVaultIndexes(connection: QueryConnection): void {
  runAll(connection, VAULT_INDEXES);
}

export function createVaultViews(connection: QueryConnection): void {
  runAll(connection, VAULT_VIEWS);
}

/** Sets up an empty full-text index. Blocks that are already there need a rebuild to be found. */
export function createBlockFts(connection: QueryConnection): void {
  // The statements below have no `IF NOT EXISTS` and would fail if any part of an earlier index
  // were left.
  dropBlockFullText(connection);
  for (const statement of CREATE_BLOCK_FULL_TEXT) connection.run(statement);
}

/**
 * Logs which table failed, also when it was one of its indexes, and passes the error on so that
 * the setup stops.
 */
function createReportedTable(connection: QueryConnection, table: TableDefinition): void {
  try {
    createTable(connection, table);
  } catch (error) {
    const logger = OTelLoggerFactory.getLogger("kestrune.database.vault");
    logger.error("[VaultLifecycle] Failed to create table", { table: table.name, error });
    throw error;
  }
}

/**
 * The keys only name the statements; they run in the order in which the record lists them.
 */
function runAll(connection: QueryConnection, statements: Readonly<Record<string, string>>): void {
  for (const statement of Object.values(statements)) connection.run(statement);
}
