/*
 * Takes one vault through its upgrade: close it, copy the database if the batch asks for it,
 * migrate it on a worker thread, then reopen it or leave it closed with the reason. Both steps
 * report trouble as a batch result with an error, so success and failure are settled in one place
 * at the end. The exception is a worker that can't even run an empty plan, which rejects and
 * leaves the vault closed.
 */
import { formatBytes } from "../../../../../shared/format-bytes.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { forgetDamage, noteDamage } from "../known-damage.ts";
import type { MigrationBatchResult, MigrationPipelinePayload } from "../migrations/migration-pipeline.ts";
import { type PlannedBatch, planOf } from "./build-vault-migration-batch.ts";
import { closeVault, reopenVault } from "./closed-vaults.ts";
import type { MigrationBackupService } from "./migration-backup-service.ts";
import type { MigrationWorkerPool } from "./migration-worker-pool.ts";

/**
 * Only execute is asked of the workers, so shutting the pool down remains the caller's duty.
 */
export interface VaultUpgradeTools {
  readonly workers: Pick<MigrationWorkerPool, "execute">;
  readonly backups: MigrationBackupService;
  readonly pipelineId: string;
  readonly appDataPath: string;
  readonly report?: (step: UpgradeStep) => void;
}

export interface UpgradeStep {
  readonly currentMigration: string;
  readonly message: string;
}

/**
 * Brings one vault's database to the newest version. Where that can't be done, the database is as it was, and nobody
 * opens it. Fails only where no vault at all can be upgraded.
 */
export async function upgradeVault(
  batch: PlannedBatch,
  tools: VaultUpgradeTools,
): Promise<MigrationBatchResult> {
  const { dbPath } = batch;
  const { backups } = tools;
  // Closed before the first wait, so that the vault counts as closed during the copy as well as
  // the migration.
  closeVault(dbPath);
  // The copy answers undefined when it succeeded or wasn't required, and only then does the
  // migration start. A failed copy is itself the result and takes the error branch below.
  const result = (await copyDatabase(batch, tools)) ?? (await migrateDatabase(batch, tools));
  if (result.error) {
    closeVault(dbPath, result.error);
    await backups.discardBackup(dbPath);
    // The next start leaves it alone.
    if (result.error.code === "INTEGRITY_CHECK_FAILED") noteDamage(dbPath);
  } else {
    reopenVault(dbPath);
    forgetDamage(dbPath);
    await backups.cleanupBackups([dbPath]);
  }
  return result;
}

/** Answers what prevents it. */
async function copyDatabase(
  batch: PlannedBatch,
  { backups, report }: VaultUpgradeTools,
): Promise<MigrationBatchResult | undefined> {
  const { requiresBackup, dbPath, dbName } = batch;
  if (!requiresBackup) return undefined;
  report?.({ currentMigration: "Creating backup...", message: `Backing up ${dbName}...` });
  try {
    const { sufficient, requiredBytes, availableBytes } = await backups.checkDiskSpace(dbPath);
    // Thrown for the catch block below, which turns it into BACKUP_FAILED like any other trouble
    // with the copy.
    if (!sufficient) {
      throw new Error(
        `Insufficient disk space for backup of ${dbName}. ` +
          `Required: ${formatBytes(requiredBytes)}, Available: ${formatBytes(availableBytes)}`,
      );
    }
    await backups.backupDatabase(dbPath);
    return undefined;
  } catch (error) {
    return failureOf(batch, "BACKUP_FAILED", error);
  }
}

async function migrateDatabase(batch: PlannedBatch, tools: VaultUpgradeTools): Promise<MigrationBatchResult> {
  tools.report?.({
    currentMigration: "",
    message: "This can take a few minutes. Please leave Kestrune open.",
  });
  try {
    // The plan holds this one vault, so its result is the first. A migration that fails in an
    // orderly way is also answered here; the catch block is for a run that broke off.
    const { batches } = await tools.workers.execute(payloadOf([batch], tools));
    return batches[0]!;
  } catch (error) {
    const failure = failureOf(batch, "WORKER_ENDED", error);
    // Noted before the next call, because if that rejects, upgradeVault never gets to record the
    // failure. That call sends a plan without vaults: if it succeeds, threads do work and the
    // trouble lay with this vault.
    closeVault(batch.dbPath, failure.error);
    // Where no thread starts at all, this fails too.
    await tools.workers.execute(payloadOf([], tools));
    return failure;
  }
}

function payloadOf(
  vaults: readonly PlannedBatch[],
  { pipelineId, appDataPath }: VaultUpgradeTools,
): MigrationPipelinePayload {
  const plan = planOf(vaults);
  // The worker gets each batch without its migrations list.
  const batches = plan.batches.map(({ migrations, ...batch }) => batch);
  return { pipelineId, plan: { ...plan, batches }, appDataPath };
}

/**
 * Describes a vault that stayed where it was: at version 38, both previousVersion and
 * currentVersion are 38 and no migration is listed as applied. The duration isn't measured.
 */
function failureOf(
  { dbPath, dbName, vaultId, currentVersion }: PlannedBatch,
  code: "BACKUP_FAILED" | "WORKER_ENDED",
  cause: unknown,
): MigrationBatchResult {
  const error = {
    migrationId: "upgrade",
    version: currentVersion,
    dbPath,
    dbName,
    message: messageOf(cause),
    code,
  };
  return {
    dbPath,
    dbName,
    vaultId,
    previousVersion: currentVersion,
    currentVersion,
    migrationsApplied: [],
    success: false,
    durationMs: 0,
    error,
  };
}
