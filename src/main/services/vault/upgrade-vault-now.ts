import type { MigrationBatchResult } from "../../database/vault/migrations/migration-pipeline.ts";
import { buildVaultMigrationBatch } from "../../database/vault/upgrade/build-vault-migration-batch.ts";
import { reopenVault } from "../../database/vault/upgrade/closed-vaults.ts";
import { MigrationBackupService } from "../../database/vault/upgrade/migration-backup-service.ts";
import { MigrationWorkerPool } from "../../database/vault/upgrade/migration-worker-pool.ts";
import {
  isCurrent,
  type RegisteredVault,
  scanVaultDatabase,
} from "../../database/vault/upgrade/scan-vault-databases.ts";
import { upgradeVault } from "../../database/vault/upgrade/upgrade-vault.ts";
import { getVaultCommitGate } from "./write-gate/get-vault-commit-gate.ts";

const running = new Map<string, Promise<MigrationBatchResult | undefined>>();

/**
 * Upgrades a vault while the application runs, which must have no connection to it. Answers nothing when there is nothing
 * to do. Whoever asks for the same meanwhile waits for the same answer.
 */
export function upgradeVaultNow(
  appDataPath: string,
  vault: RegisteredVault,
): Promise<MigrationBatchResult | undefined> {
  const upgrade =
    running.get(vault.id) ?? runInTurn(appDataPath, vault).finally(() => running.delete(vault.id));
  running.set(vault.id, upgrade);
  return upgrade;
}

/** A rebuild puts another database in the place of the one that it reads. */
async function runInTurn(
  appDataPath: string,
  vault: RegisteredVault,
): Promise<MigrationBatchResult | undefined> {
  const gate = getVaultCommitGate();
  await gate.acquire(vault.id, "manual");
  try {
    return await run(appDataPath, vault);
  } finally {
    gate.release(vault.id);
  }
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
