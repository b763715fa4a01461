import { setImmediate as letLogLeave } from "node:timers/promises";
import Database from "better-sqlite3";
import { WorkerLoggerAdapter } from "../../../../../shared/logging/worker-logger-adapter.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { QueryConnection } from "../../connection/query-connection.ts";
import { passesQuickCheck } from "../passes-quick-check.ts";
import { applyVaultMigration } from "./apply-vault-migration.ts";
import type { MigrationBatch, MigrationBatchResult, MigrationError } from "./migration-pipeline.ts";
import type { MigrationDatabaseAPI, VaultMigration } from "./vault-migration.ts";
import { selectPendingVaultMigrations } from "./vault-migrations.ts";

/** An application that quit during a migration ends only with the statement that it was at. */
const LOCK_PATIENCE_MS = 120_000;

export const migrationLogger = WorkerLoggerAdapter.getLogger("kestrune.worker.migration", {
  workerType: "migration",
  stderrLevels: ["debug", "info", "warn", "error"],
});

/** Brings one vault's database forward over a connection of its own, and reports each step in the log. */
export async function migrateVaultBatch(
  batch: MigrationBatch,
  pipelineId: string,
  totalMigrations: number,
): Promise<MigrationBatchResult> {
  const { dbPath, dbName, vaultId = "", currentVersion, targetVersion } = batch;
  const startedAt = performance.now();
  const migrationsApplied: number[] = [];
  const finish = (error?: MigrationError): MigrationBatchResult => ({
    dbPath,
    dbName,
    vaultId: batch.vaultId,
    previousVersion: currentVersion,
    currentVersion: migrationsApplied.at(-1) ?? currentVersion,
    migrationsApplied,
    success: !error,
    durationMs: elapsedMs(startedAt),
    ...(error && { error }),
  });

  const pending = selectPendingVaultMigrations(currentVersion, targetVersion);
  if (pending.length === 0) return { ...finish(), durationMs: 0 };
  // What a worker logs leaves its thread only between two pieces of work.
  await letLogLeave();
  const raw = new Database(dbPath, { fileMustExist: true, timeout: LOCK_PATIENCE_MS });
  try {
    prepareForMigration(raw);
    if (!passesQuickCheck(dbPath)) {
      return finish({
        migrationId: "integrity-check",
        version: currentVersion,
        dbPath,
        dbName,
        message: `Database integrity check failed for ${dbName}`,
        code: "INTEGRITY_CHECK_FAILED",
      });
    }
    const databaseApi = createWorkerDatabaseApiShim(new QueryConnection(raw));
    for (const [migrationIndex, migration] of pending.entries()) {
      const place = { pipelineId, dbName, migrationIndex, totalMigrations };
      const failure = await applyReported(migration, databaseApi, vaultId, place);
      if (failure !== undefined) {
        const { version } = migration;
        const migrationId = `vault-v${version}`;
        return finish({ migrationId, version, dbPath, dbName, message: failure, code: "MIGRATION_FAILED" });
      }
      migrationsApplied.push(migration.version);
    }
    raw.pragma("foreign_keys = ON");
    return finish();
  } finally {
    raw.close();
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

function prepareForMigration(raw: Database.Database): void {
  raw.pragma("journal_mode = WAL");
  raw.pragma("synchronous = NORMAL");
  raw.pragma("foreign_keys = OFF");
}

interface Place {
  readonly pipelineId: string;
  readonly dbName: string;
  readonly migrationIndex: number;
  readonly totalMigrations: number;
}

/** Answers what went wrong, if anything did. */
async function applyReported(
  migration: VaultMigration,
  databaseApi: MigrationDatabaseAPI,
  vaultId: string,
  { pipelineId, dbName, ...position }: Place,
): Promise<string | undefined> {
  const { version, description } = migration;
  const startedAt = performance.now();
  const progress = { pipelineId, ...position, currentDb: dbName, currentMigration: description };
  migrationLogger.info("Running migration", { pipelineId, dbName, version, description });
  migrationLogger.debug("Migration progress", { ...progress, percent: 0 });
  await letLogLeave();
  try {
    applyVaultMigration(migration, databaseApi, vaultId);
  } catch (error) {
    const message = messageOf(error);
    const durationMs = elapsedMs(startedAt);
    migrationLogger.error("Migration failed", { pipelineId, dbName, version, message, durationMs, error });
    return message;
  }
  const durationMs = elapsedMs(startedAt);
  migrationLogger.info("Migration completed", { pipelineId, dbName, version, durationMs });
  migrationLogger.debug("Migration progress", {
    ...progress,
    percent: 100,
    message: `Completed: ${description}`,
  });
  return undefined;
}

function elapsedMs(startedAt: number): number {
  return Math.round(performance.now() - startedAt);
}
