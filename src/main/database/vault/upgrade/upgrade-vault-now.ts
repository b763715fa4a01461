import type { MigrationBatchResult } from "../migrations/migration-pipeline.ts";
import { buildVaultMigrationBatch } from "./build-vault-migration-batch.ts";
import { reopenVault } from "./closed-vaults.ts";
import { MigrationBackupService } from "./migration-backup-service.ts";
import { MigrationWorkerPool } from "./migration-worker-pool.ts";
import { isCurrent, type RegisteredVault, scanVaultDatabase } from "./scan-vault-databases.ts";
import { upgradeVault } from "./upgrade-vault.ts";

const running = new Map<string, Promise<MigrationBatchResult | undefined>>();

/**
 * Upgrades a vault while the application runs, which must have no connection to it. Answers nothing when there is nothing
 * to do. Whoever asks for the same meanwhile waits for the same answer.
 */
export function upgradeVaultNow(
  appDataPath: string,
  vault: RegisteredVault,
): Promise<MigrationBatchResult | undefined> {
  const upgrade = running.get(vault.id) ?? run(appDataPath, vault).finally(() => running.delete(vault.id));
  running.set(vault.id, upgrade);
  return upgrade;
}

async function run(appDataPath: string, vault: RegisteredVault): Promise<MigrationBatchResult | undefined> {
  const found = scanVaultDatabase(appDataPath, vault);
  if (isCurrent(found)) {
    reopenVault(found.dbPath);
    return undefined;
  }
  const workers = new MigrationWorkerPool();
  const backups = new MigrationBackupService();
  try {
    const pipelineId = `upgrade-${vault.id}`;
    return await upgradeVault(buildVaultMigrationBatch(found), { workers, backups, pipelineId, appDataPath });
  } finally {
    await workers.shutdown();
  }
}
