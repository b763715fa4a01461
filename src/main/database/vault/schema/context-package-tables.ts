/*
 * Declares the tables for context packages, the jobs that belong to them, and their artifacts and
 * chunks. Rows refer to each other by text ids instead of `_id`. Only artifacts and chunks are
 * bound to their package by a reference and are deleted with it; jobs and packages merely name
 * each other.
 */
import type { ColumnDefinition, TableDefinition } from "../../tables/table-definition.ts";
import { INTEGER, REQUIRED_INTEGER, REQUIRED_TEXT, ROW_ID, TEXT, UNIQUE_TEXT, ZERO } from "./columns.ts";

/**
 * SQLite accepts a reference to a column other than the primary key only if that is unique, so
 * `package_id` has to stay unique in `vault_context_package`.
 */
const OF_PACKAGE: ColumnDefinition = {
  ...REQUIRED_TEXT,
  references: { table: "vault_context_package", column: "package_id", onDelete: "CASCADE" },
};

/**
 * As `job_id` is unique and required, each package has a job id of its own, and no second package
 * can be stored for the same one.
 */
export const vaultContextPackage: TableDefinition = {
  name: "vault_context_package",
  columns: {
    _id: ROW_ID,
    package_id: UNIQUE_TEXT,
    job_id: UNIQUE_TEXT,
    status: REQUIRED_TEXT,
    profile: REQUIRED_TEXT,
    selectors_json: REQUIRED_TEXT,
    source_accounting_json: REQUIRED_TEXT,
    manifest_artifact_ref: TEXT,
    created_at: REQUIRED_INTEGER,
    updated_at: REQUIRED_INTEGER,
    finalized_at: INTEGER,
    metadata_json: TEXT,
  },
  indexes: {
    idx_vault_context_package_package_id: ["package_id"],
    idx_vault_context_package_job_id: ["job_id"],
    idx_vault_context_package_status_created: ["status", "created_at"],
  },
};

/**
 * `package_id` may be null and has no reference: a job can be stored before there is a package,
 * and stays when the package is deleted.
 */
export const vaultContextPackageJob: TableDefinition = {
  name: "vault_context_package_job",
  columns: {
    _id: ROW_ID,
    job_id: UNIQUE_TEXT,
    package_id: TEXT,
    status: REQUIRED_TEXT,
    progress_stage: TEXT,
    progress_percent: ZERO,
    selectors_json: REQUIRED_TEXT,
    delivery_json: REQUIRED_TEXT,
    error: TEXT,
    invocation_id: TEXT,
    actor_id: TEXT,
    created_at: REQUIRED_INTEGER,
    updated_at: REQUIRED_INTEGER,
    started_at: INTEGER,
    finished_at: INTEGER,
  },
  indexes: {
    idx_vault_context_package_job_job_id: ["job_id"],
    idx_vault_context_package_job_package_id: ["package_id"],
    idx_vault_context_package_job_status_updated: ["status", "updated_at"],
  },
};

/**
 * `artifact_ref` is unique across all packages, not just within one.
 */
export const vaultContextPackageArtifact: TableDefinition = {
  name: "vault_context_package_artifact",
  columns: {
    _id: ROW_ID,
    package_id: OF_PACKAGE,
    artifact_ref: UNIQUE_TEXT,
    kind: REQUIRED_TEXT,
    relative_path: REQUIRED_TEXT,
    mime_type: TEXT,
    byte_length: REQUIRED_INTEGER,
    sha256: TEXT,
    created_at: REQUIRED_INTEGER,
  },
  indexes: {
    idx_vault_context_package_artifact_package: ["package_id"],
    idx_vault_context_package_artifact_ref: ["artifact_ref"],
  },
};

/**
 * Chunk ids and indexes are unique only within their package, so a search by `chunk_id` alone may
 * find chunks of several. SQLite checks this row by row: to swap chunks 0 and 1, one of them needs
 * a free index in between. `artifact_ref` has no reference, so deleting an artifact alone leaves
 * its chunks in place.
 */
export const vaultContextPackageChunk: TableDefinition = {
  name: "vault_context_package_chunk",
  columns: {
    _id: ROW_ID,
    package_id: OF_PACKAGE,
    chunk_id: REQUIRED_TEXT,
    artifact_ref: REQUIRED_TEXT,
    chunk_index: REQUIRED_INTEGER,
    token_estimate: REQUIRED_INTEGER,
    byte_length: REQUIRED_INTEGER,
    citation_handles_json: REQUIRED_TEXT,
  },
  unique: [
    ["package_id", "chunk_id"],
    ["package_id", "chunk_index"],
  ],
  indexes: {
    idx_vault_context_package_chunk_package: ["package_id"],
    idx_vault_context_package_chunk_id: ["chunk_id"],
  },
};
