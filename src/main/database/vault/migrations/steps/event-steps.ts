/*
 * Creates the tables for kinds of events that came later and extends the older ones with datastore
 * guids, package numbers and verification columns. Numbering is the delicate part: version 32
 * derives numbers from package paths, then from quality reports, and settles duplicates before it
 * creates the index. Tables made in an early version leave out columns that later steps add.
 */
import type { QueryConnection } from "../../../connection/query-connection.ts";
import { addMissingColumns, hasTable } from "../../../migration/table-changes.ts";
import {
  EVENT_TYPE_IDS,
  eventExport,
  eventRehydration,
  eventReparse,
  eventRewind,
  VERIFICATION,
} from "../../schema/event-tables.ts";
import { EVENT_SEQUENCE_INDEXES } from "../../schema/vault-indexes.ts";
import { defineVaultMigration } from "../define-vault-migration.ts";
import { createStrictTable, dropTables, withoutColumns } from "../schema-changes.ts";

/** The tables whose events wrote packages before there were rewinds. */
const PACKAGE_EVENTS = ["event_import", "event_update", "event_reparse"];

export const createReparseEvents = defineVaultMigration({
  version: 2,
  description: "Reparses are recorded",
  up(connection) {
    addEventType(connection, "reparse");
    // Versions 32 and 33 add the columns left out here.
    createStrictTable(
      connection,
      withoutColumns(eventReparse, "event_sequence", "no_package", ...Object.keys(VERIFICATION)),
    );
  },
});

export const createExportEvents = defineVaultMigration({
  version: 3,
  description: "Exports are recorded",
  up(connection) {
    addEventType(connection, "export");
    createStrictTable(connection, eventExport);
  },
});

export const addDatastoreGuidsToEvents = defineVaultMigration({
  version: 7,
  description: "Events name their datastore beyond its deletion",
  up(connection) {
    for (const table of ["event_import", "event_update"]) {
      addMissingColumns(connection, table, ["event_package_path TEXT"]);
    }
    for (const table of ["event_import", "event_update", "event_delete"]) {
      addMissingColumns(connection, table, ["datastore_guid TEXT NOT NULL DEFAULT ''", "metadata TEXT"]);
      // Runs before the dangling references are cleared below, as the guid is looked up through
      // `datastore`. Where that datastore is already gone, the guid stays an empty string.
      connection.run(`
        UPDATE ${table} SET datastore_guid = coalesce((SELECT guid FROM datastore WHERE _id = datastore), '')
        WHERE datastore IS NOT NULL AND coalesce(datastore_guid, '') = ''`);
    }
    for (const table of ["event_import", "event_update", "event_delete", "event_reparse", "event_export"]) {
      // References to datastores that no longer exist become NULL; the event itself stays.
      connection.run(`
        UPDATE ${table} SET datastore = NULL
        WHERE datastore IS NOT NULL AND datastore NOT IN (SELECT _id FROM datastore)`);
      connection.run(`CREATE INDEX IF NOT EXISTS idx_${table}_datastore_guid ON ${table}(datastore_guid)`);
    }
  },
});

export const createRehydrationEvents = defineVaultMigration({
  version: 11,
  description: "Rebuilds of a vault from its data folder are recorded",
  up(connection) {
    addEventType(connection, "rehydration");
    createStrictTable(connection, eventRehydration);
  },
});

export const numberEventPackages = defineVaultMigration({
  version: 32,
  description: "Events know the number of their package",
  up(connection) {
    // A table that this vault lacks is skipped, as it could not be altered.
    for (const table of PACKAGE_EVENTS.filter((name) => hasTable(connection, name))) {
      addMissingColumns(connection, table, [
        "event_sequence INTEGER",
        "no_package INTEGER NOT NULL DEFAULT 0",
      ]);
      // The order matters. The path names the number directly and goes first; the report only
      // fills a gap. Duplicates are settled next, and events that lose their number there are then
      // marked with no_package = 1 like those that never had one.
      takeSequenceFromPackagePath(connection, table);
      if (hasTable(connection, "import_quality")) takeSequenceFromImportQuality(connection, table);
      leavePackagesToTheirLastEvent(connection, table);
      connection.run(`UPDATE ${table} SET no_package = 1 WHERE event_sequence IS NULL`);
      // Comes last, when at most one event per guid and number is left in the table.
      connection.run(EVENT_SEQUENCE_INDEXES[`uq_${table}_datastore_sequence`]!);
    }
  },
  down(connection) {
    for (const table of PACKAGE_EVENTS) {
      // SQLite refuses to drop a column that an index uses, so the index goes first.
      connection.run(`DROP INDEX IF EXISTS uq_${table}_datastore_sequence`);
      dropColumns(connection, table, ["no_package", "event_sequence"]);
    }
  },
});

export const addPackageVerification = defineVaultMigration({
  version: 33,
  description: "Events keep the verdict on their package",
  up(connection) {
    // Name and type are all that is taken from the definition: a key `a` with type TEXT would give
    // `a TEXT`.
    const columns = Object.entries(VERIFICATION).map(([name, { type }]) => `${name} ${type}`);
    for (const table of PACKAGE_EVENTS.filter((name) => hasTable(connection, name))) {
      addMissingColumns(connection, table, columns);
    }
  },
  down(connection) {
    for (const table of PACKAGE_EVENTS) dropColumns(connection, table, Object.keys(VERIFICATION));
  },
});

export const createRewindEvents = defineVaultMigration({
  version: 34,
  description: "Rewinds are recorded",
  up(connection) {
    createStrictTable(connection, eventRewind);
    connection.run(EVENT_SEQUENCE_INDEXES.uq_event_rewind_datastore_sequence!);
    addEventType(connection, "rewind");
  },
  // The row in event_type stays; when the vault is upgraded again, addEventType passes over it.
  down: (connection) => dropTables(connection, "event_rewind"),
});

function addEventType(connection: QueryConnection, type: keyof typeof EVENT_TYPE_IDS): void {
  // The id is given explicitly, so a type has the same id in each vault. OR IGNORE lets the step
  // run where the row exists.
  connection.run("INSERT OR IGNORE INTO event_type (_id, type) VALUES (?, ?)", EVENT_TYPE_IDS[type], type);
}

function takeSequenceFromPackagePath(connection: QueryConnection, table: string): void {
  // From `a/events/12/metadata.json`, the inner query skips the 8 characters of `/events/` and
  // keeps `12/metadata.json`; the outer one cuts at the first slash and gets 12. A folder such as
  // `12b` is refused by the GLOB, since the cast would quietly turn it into 12. Events that have a
  // number or lack a guid are not touched.
  connection.run(`
    UPDATE ${table} SET event_sequence = CAST(package.number AS INTEGER)
    FROM (
      SELECT event_id, substr(below_events, 1, instr(below_events, '/') - 1) AS number
      FROM (
        SELECT event_id, substr(event_package_path, instr(event_package_path, '/events/') + 8) AS below_events
        FROM ${table} WHERE event_package_path LIKE '%/events/%/metadata.json'
      )
    ) AS package
    WHERE package.event_id = ${table}.event_id AND package.number <> '' AND package.number NOT GLOB '*[^0-9]*'
      AND event_sequence IS NULL AND datastore_guid <> ''`);
}

// A sequence names one package, so only the oldest of several events without one can have written it.
function takeSequenceFromImportQuality(connection: QueryConnection, table: string): void {
  // Reports count only for a guid with exactly one numbered report, so min() just returns that
  // number. If it is 3 and events 5 and 9 have none, event 5 gets 3 and event 9 stays without. If
  // another event in this table already holds 3 for the guid, neither gets it.
  connection.run(`
    UPDATE ${table} SET event_sequence = quality.event_sequence
    FROM (
      SELECT datastore_guid, min(event_sequence) AS event_sequence FROM import_quality
      WHERE event_sequence IS NOT NULL GROUP BY datastore_guid HAVING count(*) = 1
    ) AS quality
    WHERE quality.datastore_guid = ${table}.datastore_guid
      AND event_id IN (
        SELECT min(event_id) FROM ${table} WHERE event_sequence IS NULL AND datastore_guid <> ''
        GROUP BY datastore_guid
      )
      AND NOT EXISTS (
        SELECT 1 FROM ${table} AS numbered
        WHERE numbered.datastore_guid = quality.datastore_guid
          AND numbered.event_sequence = quality.event_sequence
      )`);
}

// An event that was cut off before its package was complete left its number to the next one.
function leavePackagesToTheirLastEvent(connection: QueryConnection, table: string): void {
  // If events 5 and 8 of one guid both have number 3, event 8 keeps it, and event 5 loses number
  // and path together, so that it no longer points to a package that isn't its own.
  connection.run(`
    UPDATE ${table} SET event_sequence = NULL, event_package_path = NULL
    WHERE event_sequence IS NOT NULL AND event_id NOT IN (
      SELECT max(event_id) FROM ${table} WHERE event_sequence IS NOT NULL
      GROUP BY datastore_guid, event_sequence
    )`);
}

function dropColumns(connection: QueryConnection, table: string, columns: readonly string[]): void {
  // SQLite drops one column per ALTER TABLE statement.
  for (const column of columns) connection.run(`ALTER TABLE ${table} DROP COLUMN ${column}`);
}
