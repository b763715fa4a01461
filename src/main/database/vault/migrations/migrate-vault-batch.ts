import { setImmediate as letLogLeave } from "node:timers/promises";
import Database from "better-sqlite3";
import { WorkerLoggerAdapter } from "../../../../../shared/logging/worker-logger-adapter.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { isDamagedFileError } from "../../connection/file-fault.ts";
import { QueryConnection } from "../../connection/query-connection.ts";
import { passesQuickCheck } from "../passes-quick-check.ts";
import { dropBlockFullText } from "../schema/drop-block-full-text.ts";
import { setVaultSchemaVersion } from "./apply-vault-migration.ts";
import type { MigrationBatch, MigrationBatchResult, MigrationError } from "./migration-pipeline.ts";
import {
  runVaultMigrationSteps,
  type StepReports,
  type VaultMigrationResult,
} from "./run-vault-migration-steps.ts";
import type { MigrationDatabaseAPI, VaultMigration } from "./vault-migration.ts";
import { selectPendingVaultMigrations } from "./vault-migrations.ts";

/** An application that quit during a migration ends only with the statement that it was at. */
const LOCK_PATIENCE_MS = 120_000;

export const migrationLogger = WorkerLoggerAdapter.getLogger("kestrune.worker.migration", {
  workerType: "migration",
  stderrLevels: ["debug", "info", "warn", "error"],
});

/**
 * Brings one vault's database forward over a connection of its own, and reports each step in the log. Whatever stops it,
 * the database has the newest version or is as it was.
 */
export async function migrateVaultBatch(
  batch: MigrationBatch,
  pipelineId: string,
  totalMigrations: number,
): Promise<MigrationBatchResult> {
  const { dbPath, dbName, vaultId, currentVersion, targetVersion } = batch;
  const startedAt = performance.now();
  const finish = (migrationsApplied: readonly number[], error?: MigrationError): MigrationBatchResult => ({
    dbPath,
    dbName,
    vaultId,
    previousVersion: currentVersion,
    currentVersion: migrationsApplied.at(-1) ?? currentVersion,
    migrationsApplied,
    success: !error,
    durationMs: elapsedMs(startedAt),
    ...(error && { error }),
  });
  const pending = selectPendingVaultMigrations(currentVersion, targetVersion);
  if (pending.length === 0) return { ...finish([]), durationMs: 0 };
  try {
    const { migrationsApplied, error } = await migrateFile(batch, { pipelineId, dbName, totalMigrations });
    if (error === undefined) return finish(migrationsApplied);
    const { version } = pending[migrationsApplied.length]!;
    const migrationId = `vault-v${version}`;
    return finish([], { migrationId, version, dbPath, dbName, message: error, code: "MIGRATION_FAILED" });
  } catch (cause) {
    const place = { version: currentVersion, dbPath, dbName };
    if (!(cause instanceof FailedCheck || isDamagedFileError(cause))) {
      const message = messageOf(cause);
      return finish([], { migrationId: "database", ...place, message, code: "DATABASE_UNUSABLE" });
    }
    const message = `Database integrity check failed for ${dbName}`;
    return finish([], { migrationId: "integrity-check", ...place, message, code: "INTEGRITY_CHECK_FAILED" });
  }
}

/** Lets migrations reach the worker's one open database, whatever its name is elsewhere. */
export function createWorkerDatabaseApiShim(connection: QueryConnection): MigrationDatabaseAPI {
  return {
    context: { type: "app" },
    get: () => connection,
    trackQuery: () => {},
    checkTableAccess: () => {},
  };
}

class FailedCheck extends Error {}

interface Place {
  readonly pipelineId: string;
  readonly dbName: string;
  readonly totalMigrations: number;
}

async function migrateFile(batch: MigrationBatch, place: Place): Promise<VaultMigrationResult> {
  // What a worker logs leaves its thread only between two pieces of work.
  await letLogLeave();
  const raw = new Database(batch.dbPath, { fileMustExist: true, timeout: LOCK_PATIENCE_MS });
  try {
    prepareForMigration(raw);
    if (!passesQuickCheck(batch.dbPath)) throw new FailedCheck();
    return await migrateAtOnce(raw, batch, place);
  } finally {
    // Also ends a transaction that has failed.
    raw.close();
  }
}

/** All steps in one transaction. */
async function migrateAtOnce(
  raw: Database.Database,
  { vaultId = "", currentVersion, targetVersion }: MigrationBatch,
  place: Place,
): Promise<VaultMigrationResult> {
  const connection = new QueryConnection(raw);
  const databaseApi = createWorkerDatabaseApiShim(connection);
  const pending = selectPendingVaultMigrations(currentVersion, targetVersion);
  raw.exec("BEGIN IMMEDIATE");
  // The plan can begin before the version that the file names.
  setVaultSchemaVersion(databaseApi, vaultId, currentVersion);
  // Until it is built anew, a damaged one would make the steps fail that change blocks.
  const leavesPages = pending.some(({ renewsTextIndex }) => renewsTextIndex) && dropBlockFullText(connection);
  const result = await runVaultMigrationSteps(databaseApi, vaultId, targetVersion, reportSteps(place));
  if (!result.success) return result;
  raw.exec("COMMIT");
  if (leavesPages) rebuildFile(raw, place);
  return result;
}

/** The vault works without it, but its file could never be made smaller. */
function rebuildFile(raw: Database.Database, { pipelineId, dbName }: Place): void {
  try {
    raw.exec("VACUUM");
  } catch (error) {
    const details = { pipelineId, dbName, error: messageOf(error) };
    migrationLogger.warn("Damaged pages of the old text index stay in the file", details);
  }
}

function prepareForMigration(raw: Database.Database): void {
  raw.pragma("journal_mode = WAL");
  raw.pragma("synchronous = NORMAL");
  raw.pragma("foreign_keys = OFF");
}

function reportSteps({ pipelineId, dbName, totalMigrations }: Place): StepReports {
  const progress = ({ description }: VaultMigration, migrationIndex: number, percent: number) => ({
    pipelineId,
    migrationIndex,
    totalMigrations,
    percent,
    currentDb: dbName,
    currentMigration: description,
  });
  return {
    started(migration, index) {
      const { version, description } = migration;
      migrationLogger.info("Running migration", { pipelineId, dbName, version, description });
      migrationLogger.debug("Migration progress", progress(migration, index, 0));
    },
    completed(migration, index, durationMs) {
      const { version, description } = migration;
      migrationLogger.info("Migration completed", { pipelineId, dbName, version, durationMs });
      const message = `Completed: ${description}`;
      migrationLogger.debug("Migration progress", { ...progress(migration, index, 100), message });
    },
    failed({ version }, durationMs, error) {
      const details = { pipelineId, dbName, version, message: messageOf(error), durationMs, error };
      migrationLogger.error("Migration failed", details);
    },
  };
}

function elapsedMs(startedAt: number): number {
  return Math.round(performance.now() - startedAt);
}
