/*
 * Carries out a plan of vault upgrades and boils the outcome down to a single result. Batches run
 * strictly in sequence through upgradeVault, and all of them share one worker pool, one backup
 * service, one progress window and one pipeline id. The batch results are added up by summarize,
 * and finish then joins them with the backups and the elapsed time. Whether the run ends well or
 * badly, the workers are shut down before the window is destroyed.
 */
import type {
  MigrationBatchResult,
  MigrationError,
  MigrationPipelineResult,
} from "../../database/vault/migrations/migration-pipeline.ts";
import type { PlannedMigrations } from "../../database/vault/upgrade/build-vault-migration-batch.ts";
import {
  type BackupRecord,
  MigrationBackupService,
} from "../../database/vault/upgrade/migration-backup-service.ts";
import { MigrationWorkerPool } from "../../database/vault/upgrade/migration-worker-pool.ts";
import { type UpgradeStep, upgradeVault } from "../../database/vault/upgrade/upgrade-vault.ts";
import { messageOf } from "../../libs/message-of.ts";
import { MigrationProgressWindow } from "./migration-progress-window.ts";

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
  /** Missing when no vault at all could be upgraded. */
  readonly pipelineResult?: MigrationPipelineResult;
  readonly totalDurationMs: number;
  readonly backups: readonly BackupRecord[];
  readonly errors: readonly MigrationErrorRecord[];
}

/** Upgrades one vault after the other, whatever becomes of the others. Failures are answered, never thrown. */
export async function runVaultMigrations(
  plan: PlannedMigrations,
  { appDataPath, showProgressWindow = true, workerPath }: MigrationOrchestratorOptions,
): Promise<MigrationOrchestratorResult> {
  const startedAt = Date.now();
  // Leaves before the worker pool, backup service or window is constructed, so an empty plan has
  // nothing to clean up.
  if (plan.totalMigrations === 0) {
    return { success: true, skipped: true, totalDurationMs: 0, backups: [], errors: [] };
  }
  // The random part is padded because a short fraction gives few digits: 0.5 is "0.i" in base 36,
  // so slice yields "i" and the padding makes it "i00000".
  const pipelineId = `migration-${startedAt}-${Math.random().toString(36).slice(2, 8).padEnd(6, "0")}`;
  const backups = new MigrationBackupService();
  const workers = new MigrationWorkerPool({ workerPath });
  const window = new MigrationProgressWindow();
  // Asks for the backups when it is called, so a run that broke off halfway still lists those made
  // until then.
  const finish = (
    errors: readonly MigrationErrorRecord[],
    pipelineResult?: MigrationPipelineResult,
  ): MigrationOrchestratorResult => ({
    success: errors.length === 0,
    skipped: false,
    ...(pipelineResult && { pipelineResult }),
    totalDurationMs: Date.now() - startedAt,
    backups: backups.getAllBackups(),
    errors,
  });
  try {
    if (showProgressWindow) await window.create();
    const { totalMigrations } = plan;
    const batches: MigrationBatchResult[] = [];
    for (const batch of plan.batches) {
      // The step is spread last, so whatever it carries replaces the zeros and names given here as
      // defaults.
      const report = (step: UpgradeStep) =>
        window.updateProgress({
          percent: 0,
          currentDb: batch.dbName,
          migrationIndex: 0,
          totalMigrations,
          ...step,
        });
      batches.push(await upgradeVault(batch, { workers, backups, pipelineId, appDataPath, report }));
    }
    const result = summarize(batches, Date.now() - startedAt);
    if (result.success) window.notifyComplete();
    return finish(
      result.errors.map((error) => ({ ...error, backupPath: backups.getBackupPath(error.dbPath) })),
      result,
    );
  } catch (error) {
    // The window and the returned record get the same message and code, so both tell the same
    // story.
    const failure = { message: messageOf(error), code: "ORCHESTRATOR_ERROR" };
    window.notifyError(failure);
    return finish([{ migrationId: "orchestrator", version: 0, dbPath: "", dbName: "pipeline", ...failure }]);
  } finally {
    // An error thrown in a finally block would replace the result being returned and skip the
    // window's removal, so a failed shutdown is swallowed.
    await workers.shutdown().catch(() => {});
    await window.destroy();
  }
}

function summarize(
  batches: readonly MigrationBatchResult[],
  totalDurationMs: number,
): MigrationPipelineResult {
  // Batches without an error contribute an empty array, which flatMap drops.
  const errors = batches.flatMap(({ error }) => error ?? []);
  // Counts what was applied, not what was planned: batches with 3 and 0 applied migrations give 3.
  const totalMigrations = batches.reduce((sum, { migrationsApplied }) => sum + migrationsApplied.length, 0);
  return { success: errors.length === 0, totalMigrations, totalDurationMs, batches, errors };
}
