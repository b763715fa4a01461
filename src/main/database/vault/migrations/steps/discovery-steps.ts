/*
 * Brings in the inbox ledger and the discovery tables, then makes sure of both in version 31. The
 * helpers addDismissal, createDiscovery and addIgnoring hold the actual changes, so that the step
 * for a version and the later reassertion run the same code. This asks of them that they can run
 * on a vault that already has their tables and columns. A table starts without the column that a
 * later version adds to it.
 */
import type { QueryConnection } from "../../../connection/query-connection.ts";
import { addMissingColumns, hasTable } from "../../../migration/table-changes.ts";
import { createTable } from "../../schema/create-vault-schema.ts";
import { discoveryFinding, discoveryProvenance, discoveryScan } from "../../schema/discovery-tables.ts";
import { inboxCandidate } from "../../schema/inbox-tables.ts";
import { defineVaultMigration } from "../define-vault-migration.ts";
import { analyze, dropTables, withoutColumns } from "../schema-changes.ts";
import { createDatastoreSourceIndex } from "./datastore-steps.ts";

const DISCOVERY_TABLES = ["discovery_scan", "discovery_provenance", "discovery_finding"];

export const createInboxLedger = defineVaultMigration({
  version: 26,
  description: "Ledger of the inbox folder",
  up(connection) {
    // Version 27 adds `dismissed`, so the table begins without it.
    createTable(connection, withoutColumns(inboxCandidate, "dismissed"));
    analyze(connection, "inbox_candidate");
  },
  down: (connection) => dropTables(connection, "inbox_candidate"),
});

export const addInboxDismissal = defineVaultMigration({
  version: 27,
  description: "Files in the inbox can be dismissed",
  up: addDismissal,
});

export const createDiscoveryTables = defineVaultMigration({
  version: 29,
  description: "Discovery of sources",
  up: createDiscovery,
  // Drops finding, provenance and scan in that order, the reverse of their creation. toReversed
  // makes a copy, so the shared list keeps its order for reassertDiscovery.
  down: (connection) => dropTables(connection, ...DISCOVERY_TABLES.toReversed()),
});

export const addDiscoveryIgnoring = defineVaultMigration({
  version: 30,
  description: "Discovered sources can be ignored",
  up: addIgnoring,
});

/** Vaults exist that went through versions 27 to 30 when these had other contents. */
export const reassertDiscovery = defineVaultMigration({
  version: 31,
  description: "Inbox and discovery are complete in every vault",
  up(connection) {
    // The column is added by altering the table, which needs the table to be there.
    if (hasTable(connection, "inbox_candidate")) addDismissal(connection);
    createDiscovery(connection);
    // Has to follow createDiscovery, which makes discovery_provenance without `ignored_at_ms`.
    addIgnoring(connection);
    if (hasTable(connection, "datastore")) createDatastoreSourceIndex(connection);
    analyze(connection, ...DISCOVERY_TABLES);
  },
});

function addDismissal(connection: QueryConnection): void {
  // SQLite adds a NOT NULL column to an existing table only with a default other than NULL; files
  // already listed thus count as not dismissed.
  addMissingColumns(connection, "inbox_candidate", ["dismissed INTEGER NOT NULL DEFAULT 0"]);
}

function createDiscovery(connection: QueryConnection): void {
  createTable(connection, discoveryScan);
  createTable(connection, withoutColumns(discoveryProvenance, "ignored_at_ms"));
  createTable(connection, discoveryFinding);
}

function addIgnoring(connection: QueryConnection): void {
  addMissingColumns(connection, "discovery_provenance", ["ignored_at_ms INTEGER"]);
}
