/*
 * Creates the table of augmentation jobs, later rebuilds it alongside the entity graph, and
 * indexes entity aliases. Both job steps go through createJobTable, which adds the checks on
 * status and source that they share. SQLite can't alter a CHECK in place, so allowing another kind
 * of job means renaming the old table, creating a new one and copying the rows.
 */
import type { QueryConnection } from "../../../connection/query-connection.ts";
import { hasTable } from "../../../migration/table-changes.ts";
import { augmentationJobs } from "../../schema/augmentation-tables.ts";
import { createGraphSchema } from "../../schema/graph-schema.ts";
import { VAULT_INDEXES } from "../../schema/vault-indexes.ts";
import { defineVaultMigration } from "../define-vault-migration.ts";
import { analyze, createStrictTable, dropTables } from "../schema-changes.ts";

/**
 * Placed in a template string, the array becomes a list of names separated by commas. Version 18
 * uses it on both sides of the copy, so each column in the definition must exist in the old table
 * too.
 */
const JOB_COLUMNS = Object.keys(augmentationJobs.columns);
const KNOWN_STATES = `status IN ('pending', 'running', 'completed', 'failed', 'paused', 'cancelled', 'pending_resume')`;
const KNOWN_SOURCES = "source_type IN ('import', 'manual', 'reprocess', 'scheduled')";

/** Those that refer to others come first. */
const GRAPH_EVIDENCE_TABLES = [
  "canonicalization_suggestion",
  "merge_event",
  "assertion_evidence",
  "relation_assertion",
  "entity_alias",
  "canonical_entity",
];

export const createAugmentationJobs = defineVaultMigration({
  version: 12,
  description: "Augmentation jobs",
  up(connection) {
    // The NULL case is spelled out for jobs that aren't paused, though SQLite would let a NULL
    // check result pass as well.
    createJobTable(connection, [
      "augmentation_type IN ('embedding', 'entity_augmentation')",
      "pause_reason IS NULL OR pause_reason IN ('wait_for_quota', 'credentials_expired', 'user_pause')",
    ]);
  },
});

export const createEntityGraph = defineVaultMigration({
  version: 18,
  description: "The entity graph and its augmentation jobs",
  up(connection) {
    createGraphSchema(connection);
    // Where an earlier attempt was cut off, the jobs are already there.
    if (!hasTable(connection, "augmentation_jobs_pre_v18")) {
      connection.run("ALTER TABLE augmentation_jobs RENAME TO augmentation_jobs_pre_v18");
    }
    // The names of its indexes are needed again. They would otherwise stay taken until the table goes.
    for (const index of [...Object.keys(augmentationJobs.indexes ?? {}), "idx_aug_active_job"]) {
      connection.run(`DROP INDEX IF EXISTS ${index}`);
    }
    createJobTable(connection, [
      "augmentation_type IN ('embedding', 'entity_augmentation', 'graph_projection')",
    ]);
    // OR IGNORE skips a row that breaks a check, a NOT NULL or a unique key, where a plain INSERT
    // would stop the whole copy. Naming the columns keeps it independent of their order in either
    // table.
    connection.run(`
      INSERT OR IGNORE INTO augmentation_jobs (${JOB_COLUMNS})
      SELECT ${JOB_COLUMNS} FROM augmentation_jobs_pre_v18`);
    // The old table goes last, as it is the only place that holds the jobs until the copy is done.
    dropTables(connection, "augmentation_jobs_pre_v18");
  },
  down(connection) {
    // With foreign keys enforced, SQLite deletes a table's rows before dropping it and refuses if
    // others still refer to them. Hence the order of the list.
    dropTables(connection, ...GRAPH_EVIDENCE_TABLES);
    connection.run("DELETE FROM vault_settings WHERE key = 'vault_salt'");
    dropTables(connection, "tempdb_consumer_status", "tempdb_registration");
  },
});

export const indexEntityAliases = defineVaultMigration({
  version: 21,
  description: "Index for known names of an entity",
  up(connection) {
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_entity_alias_entity_text_kind_source
      ON entity_alias(entity_id, alias_text, alias_kind, source_system)`);
    // The planner has no statistics for a new index until the table is analyzed.
    analyze(connection, "entity_alias");
  },
});

function createJobTable(connection: QueryConnection, checks: readonly string[]): void {
  createStrictTable(connection, augmentationJobs, [...checks, KNOWN_STATES, KNOWN_SOURCES]);
  // This index isn't part of the table's definition, which is why version 18 names it separately
  // when it frees the index names.
  connection.run(VAULT_INDEXES.idx_aug_active_job);
}
