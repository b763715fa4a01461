import type {
  MigrationError,
  MigrationPipelineResult,
} from "../../database/vault/migrations/migration-pipeline.ts";
import { formatBytes } from "../../libs/format-bytes.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { PlannedMigrations } from "./detect-vault-migrations.ts";
import { type BackupRecord, MigrationBackupService } from "./migration-backup-service.ts";
import { MigrationProgressWindow } from "./migration-progress-window.ts";
import { MigrationWorkerPool } from "./migration-worker-pool.ts";

export interface MigrationOrchestratorOptions {
  readonly appDataPath: string;
  readonly showProgressWindow?: boolean;
  readonly workerPath?: string;
}

export interface MigrationErrorRecord extends MigrationError {
  /** The copy of this database from before the migration. */
  readonly backupPath?: string;
}

export interface MigrationOrchestratorResult {
  readonly success: boolean;
  /** There was nothing to do. */
  readonly skipped: boolean;
  readonly pipelineResult?: MigrationPipelineResult;
  readonly totalDurationMs: number;
  readonly backups: readonly BackupRecord[];
  readonly errors: readonly MigrationErrorRecord[];
}

/** Copies the databases that need it and has a worker migrate them all. Failures are answered, never thrown. */
export async function runVaultMigrations(
  plan: PlannedMigrations,
  { appDataPath, showProgressWindow = true, workerPath }: MigrationOrchestratorOptions,
): Promise<MigrationOrchestratorResult> {
  const startedAt = Date.now();
  if (plan.totalMigrations === 0) {
    return { success: true, skipped: true, totalDurationMs: 0, backups: [], errors: [] };
  }
  const pipelineId = `migration-${startedAt}-${Math.random().toString(36).slice(2, 8).padEnd(6, "0")}`;
  const backups = new MigrationBackupService();
  const workers = new MigrationWorkerPool({ workerPath });
  const window = new MigrationProgressWindow();
  const finish = (
    errors: readonly MigrationErrorRecord[],
    pipelineResult?: MigrationPipelineResult,
  ): MigrationOrchestratorResult => ({
    success: errors.length === 0 && pipelineResult?.success === true,
    skipped: false,
    ...(pipelineResult && { pipelineResult }),
    totalDurationMs: Date.now() - startedAt,
    backups: backups.getAllBackups(),
    errors,
  });
  try {
    if (showProgressWindow) await window.create();
    if (plan.requiresBackup) await backupBeforeMigration(plan, backups, window);
    window.updateProgress({
      percent: 0,
      currentDb: "",
      currentMigration: "",
      migrationIndex: 0,
      totalMigrations: plan.totalMigrations,
      message: "This can take a few minutes. Please leave Kestrune open.",
    });
    const batches = plan.batches.map(({ migrations, ...batch }) => batch);
    const result = await workers.execute({ pipelineId, plan: { ...plan, batches }, appDataPath });
    if (result.success) {
      window.notifyComplete();
      await backups.cleanupBackups();
      return finish([], result);
    }
    const errors = result.errors.map((error) => ({
      ...error,
      backupPath: backups.getBackupPath(error.dbPath),
    }));
    const [first] = errors;
    window.notifyError({
      message: first?.message ?? "Migration failed",
      code: first?.code,
      backupPath: first?.backupPath,
    });
    return finish(errors, result);
  } catch (error) {
    const failure = { message: messageOf(error), code: "ORCHESTRATOR_ERROR" };
    window.notifyError(failure);
    return finish([{ migrationId: "orchestrator", version: 0, dbPath: "", dbName: "pipeline", ...failure }]);
  } finally {
    await workers.shutdown().catch(() => {});
    await window.destroy();
  }
}

async function backupBeforeMigration(
  { batches, totalMigrations }: PlannedMigrations,
  backups: MigrationBackupService,
  window: MigrationProgressWindow,
): Promise<void> {
  for (const { dbName, dbPath } of batches.filter(({ requiresBackup }) => requiresBackup)) {
    window.updateProgress({
      percent: 0,
      currentDb: dbName,
      currentMigration: "Creating backup...",
      migrationIndex: 0,
      totalMigrations,
      message: `Backing up ${dbName}...`,
    });
    const { sufficient, requiredBytes, availableBytes } = await backups.checkDiskSpace(dbPath);
    if (!sufficient) {
      throw new Error(
        `Insufficient disk space for backup of ${dbName}. ` +
          `Required: ${formatBytes(requiredBytes)}, Available: ${formatBytes(availableBytes)}`,
      );
    }
    await backups.backupDatabase(dbPath);
  }
}
