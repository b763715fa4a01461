/*
 * Upgrades a vault file with workers that break, to tell apart two outcomes: one vault ending its
 * thread, which is answered as a failure, and no thread starting at all, which rejects.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { earlyVault } from "../migrations/testing/open-vault.ts";
import { buildVaultMigrationBatch } from "./build-vault-migration-batch.ts";
import { findClosedVault } from "./closed-vaults.ts";
import { MigrationBackupService } from "./migration-backup-service.ts";
import { MigrationWorkerPool } from "./migration-worker-pool.ts";
import { upgradeVault } from "./upgrade-vault.ts";

/**
 * The upgrade comes wrapped in an object because an async function that returned the promise
 * itself would wait for it, and its rejection would surface here and not in the test's own
 * expectation.
 */
async function upgradeWith(workerPath: string) {
  const dbPath = join(tempFolder(), "vault.db");
  earlyVault(38, dbPath);
  const workers = new MigrationWorkerPool({ workerPath });
  onTestFinished(() => workers.shutdown());
  const batch = buildVaultMigrationBatch({
    vaultId: "vault-1",
    vaultName: "Letters",
    dbPath,
    currentVersion: 38,
    targetVersion: 39,
    needsMigration: true,
    missing: false,
    uninitialized: false,
    corrupted: false,
  });
  const tools = {
    workers,
    backups: new MigrationBackupService(),
    pipelineId: "pipeline",
    appDataPath: "/data",
  };
  return { dbPath, upgrade: upgradeVault(batch, tools) };
}

it("answers that a vault has brought its thread down", async () => {
  const workerPath = join(tempFolder(), "worker.mjs");
  // Exits when given a vault, but answers an empty plan. The second, empty run in upgradeVault
  // therefore succeeds, and the failure is put down to the vault.
  writeFileSync(
    workerPath,
    "export default ({ plan }) => { if (plan.batches.length > 0) process.exit(1); return { errors: [] }; };",
  );
  const { dbPath, upgrade } = await upgradeWith(workerPath);
  expect(await upgrade).toMatchObject({ success: false, error: { code: "WORKER_ENDED" } });
  expect(findClosedVault(dbPath)?.failure?.code).toBe("WORKER_ENDED");
});

it("fails where no thread can start", async () => {
  const { upgrade } = await upgradeWith(join(tempFolder(), "missing.mjs"));
  await expect(upgrade).rejects.toThrow("missing.mjs");
});
