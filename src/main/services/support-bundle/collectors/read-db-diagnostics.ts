/*
 * Gathers the state of a vault's database in one reading: its integrity, size, schema version, row
 * counts, datastores and orphaned blocks. Each part is guarded on its own, so a database that is
 * damaged or lacks a table can still give a record, with fallbacks where a query failed. Only the
 * datastore query also notes its failure for the caller to log. An error from readDatabase itself
 * isn't caught here.
 */
import { statSync } from "node:fs";
import type Database from "better-sqlite3";
import { readDatabase } from "../../../database/vault/probe-vault-database.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../../../database/vault/schema/vault-schema-version.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { DATASTORE_NAME } from "./datastore-name.ts";
import { type FailedQuery, queryOr } from "./failed-query.ts";

export interface DatastoreDiagnostics {
  readonly guid: string;
  readonly name: string;
  readonly status: string;
  readonly datasource_name: string | null;
  readonly block_count: number;
}

export interface DbDiagnostics {
  /**
   * One of four forms: "ok", a JSON list of problems, "skipped (...)" or "error: ...".
   */
  readonly integrityCheck: string;
  readonly dbSizeBytes: number | null;
  readonly schemaVersion: number | null;
  readonly expectedVersion: number;
  readonly versionMatch: boolean;
  /**
   * A table that couldn't be counted is absent, so that it can't be mistaken for an empty one.
   */
  readonly tableCounts: Readonly<Record<string, number>>;
  readonly datastoreSummary: readonly DatastoreDiagnostics[];
  /**
   * Also 0 when the query fails, without a note among the failures.
   */
  readonly orphanedBlockCount: number;
  readonly collectedAt: string;
}

const BYTES_PER_MEBIBYTE = 1024 * 1024;
const MAX_CHECKED_BYTES = 512 * BYTES_PER_MEBIBYTE;
const MAX_REPORTED_PROBLEMS = 10;

const COUNTED_TABLES = [
  "datasource",
  "datastore",
  "block",
  "event",
  "event_import",
  "event_update",
  "event_delete",
  "tag",
  "project",
  "vault_collection",
  "inbox_candidate",
  "schedule",
] as const;

/**
 * The LEFT JOIN keeps datastores that have no datasource, with null as its name.
 */
const DATASTORES = `
  SELECT datastore.guid, ${DATASTORE_NAME} AS name, datastore.status, datasource.name AS datasource_name,
    (SELECT COUNT(*) FROM block WHERE block.datastore = datastore._id) AS block_count
  FROM datastore LEFT JOIN datasource ON datasource._id = datastore.datasource
  ORDER BY datastore._id LIMIT 100`;

/**
 * Counts blocks without any datastore too, because null equals no _id.
 */
const ORPHANS = `
  SELECT COUNT(*) FROM block WHERE NOT EXISTS (SELECT 1 FROM datastore WHERE datastore._id = block.datastore)`;

/** Takes seconds with a large vault: not for the main thread. */
export function readDbDiagnostics(dbPath: string): {
  readonly record: DbDiagnostics;
  readonly failures: readonly FailedQuery[];
} {
  const failures: FailedQuery[] = [];
  const dbSizeBytes = queryOr(null, () => statSync(dbPath).size);
  const record = readDatabase(dbPath, (database) => {
    // A version that can't be read is null, which never equals the expected one, so versionMatch
    // is then false.
    const schemaVersion = queryOr(null, () => database.pragma("user_version", { simple: true }) as number);
    return {
      integrityCheck: checkIntegrity(database, dbSizeBytes),
      dbSizeBytes,
      schemaVersion,
      expectedVersion: CURRENT_VAULT_SCHEMA_VERSION,
      versionMatch: schemaVersion === CURRENT_VAULT_SCHEMA_VERSION,
      tableCounts: countTables(database),
      datastoreSummary: queryOr(
        [],
        () => database.prepare<[], DatastoreDiagnostics>(DATASTORES).all(),
        (error) => failures.push({ message: "Datastore summary query failed", error: messageOf(error) }),
      ),
      orphanedBlockCount: queryOr(0, () => database.prepare<[], number>(ORPHANS).pluck().get() ?? 0),
      collectedAt: new Date().toISOString(),
    };
  });
  return { record, failures };
}

function checkIntegrity(database: Database.Database, sizeBytes: number | null): string {
  // Only sizes above the limit are skipped: 512 MiB is still checked, while 600 MiB gives "skipped
  // (db size 600 MB exceeds limit)". A size that couldn't be read doesn't prevent the check.
  if (sizeBytes !== null && sizeBytes > MAX_CHECKED_BYTES) {
    return `skipped (db size ${Math.round(sizeBytes / BYTES_PER_MEBIBYTE)} MB exceeds limit)`;
  }
  try {
    // SQLite answers a single row "ok" when it finds nothing, or else a row for each problem. It
    // stops after 100, and at most ten are passed on.
    const rows = database.pragma("quick_check(100)") as { readonly quick_check: string }[];
    return rows[0]?.quick_check === "ok" ? "ok" : JSON.stringify(rows.slice(0, MAX_REPORTED_PROBLEMS));
  } catch (error) {
    return `error: ${messageOf(error)}`;
  }
}

function countTables(database: Database.Database): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const table of COUNTED_TABLES) {
    // SQL can't bind a table's name, so it is written into the text. That requires names from the
    // constant list and not from input.
    const count = queryOr(undefined, () =>
      database.prepare<[], number>(`SELECT COUNT(*) FROM ${table}`).pluck().get(),
    );
    if (count !== undefined) counts[table] = count;
  }
  return counts;
}
