/*
 * Works through a migration plan batch by batch and sums up the outcome. Each batch goes to
 * migrateVaultBatch, whose answer is kept in plan order whether it succeeded or not. Errors, the
 * step count and the overall success are derived from these answers once the loop is over.
 */
import { migrateVaultBatch, migrationLogger } from "./migrate-vault-batch.ts";
import type {
  MigrationBatchResult,
  MigrationPipelinePayload,
  MigrationPipelineResult,
} from "./migration-pipeline.ts";

/** Migrates one vault's database after the other. One that fails doesn't keep the others from it. */
export async function runMigrationPipelineTask({
  pipelineId,
  plan,
}: MigrationPipelinePayload): Promise<MigrationPipelineResult> {
  const startedAt = performance.now();
  const { totalMigrations } = plan;
  const batches: MigrationBatchResult[] = [];
  migrationLogger.info("Migration pipeline starting", {
    pipelineId,
    totalMigrations,
    batchCount: plan.batches.length,
  });
  for (const batch of plan.batches) {
    const { dbName, currentVersion, targetVersion } = batch;
    migrationLogger.info("Migration batch starting", { pipelineId, dbName, currentVersion, targetVersion });
    // Awaited inside the loop, so two vaults are never migrated at once. There is no catch here:
    // going on to the next vault relies on a failure being returned, not thrown.
    const result = await migrateVaultBatch(batch, pipelineId, totalMigrations);
    batches.push(result);
    if (!result.success) {
      migrationLogger.error("Migration batch failed", { pipelineId, dbName, error: result.error?.message });
    }
  }
  const errors = batches.flatMap(({ error }) => (error ? [error] : []));
  // With three vaults of 5 steps each and one failure, the plan's total is 15 but the answer's is
  // 10.
  const migrationsCompleted = batches
    .filter(({ success }) => success)
    .reduce((sum, { migrationsApplied }) => sum + migrationsApplied.length, 0);
  const success = errors.length === 0;
  const totalDurationMs = Math.round(performance.now() - startedAt);
  migrationLogger.info("Migration pipeline finished", {
    pipelineId,
    success,
    migrationsCompleted,
    totalMigrations,
    totalDurationMs,
  });
  return { success, totalMigrations: migrationsCompleted, totalDurationMs, batches, errors };
}
