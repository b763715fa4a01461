import { existsSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { QueryConnection } from "../../connection/query-connection.ts";
import { tempFolder } from "../../testing/temp-infrastructure.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../schema/vault-schema-version.ts";
import { createWorkerDatabaseApiShim, migrationLogger } from "./migrate-vault-batch.ts";
import { runMigrationPipelineTask } from "./run-migration-pipeline-task.ts";
import { runVaultMigrationSteps } from "./run-vault-migration-steps.ts";
import { fillEarlyVault } from "./testing/early-vault.ts";
import { eraseTable } from "./testing/erase-table.ts";
import { earlyVault, openVault } from "./testing/open-vault.ts";
import { planFor } from "./testing/plan-for.ts";

beforeEach(() => {
  vi.spyOn(console, "info").mockImplementation(() => {});
  vi.spyOn(migrationLogger, "log").mockImplementation(() => {});
});

function earlyVaultFile(version: number, prepare: (vault: QueryConnection) => void = () => {}): string {
  const path = join(tempFolder(), "vault.db");
  const vault = earlyVault(version, path);
  prepare(vault);
  vault.raw.close();
  return path;
}

/** Version 34 cannot bring such a vault forward. */
function occupyNameOfRewinds(vault: QueryConnection): void {
  vault.run("CREATE TABLE event_rewind (note TEXT)");
}

function versionOf(path: string): unknown {
  return openVault(path).raw.pragma("user_version", { simple: true });
}

describe("the migration worker", () => {
  it("stops at a damaged vault and leaves it and those after it as they were", async () => {
    const paths = [30, 30, 30].map((version) => earlyVaultFile(version));
    eraseTable(paths[1]!, "event");

    const result = await runMigrationPipelineTask(
      planFor(...paths.map((dbPath) => ({ dbPath, currentVersion: 30 }))),
    );

    expect(result).toMatchObject({
      success: false,
      totalMigrations: CURRENT_VAULT_SCHEMA_VERSION - 30,
      batches: [{ success: true }, {}],
    });
    expect(result.errors).toEqual([
      {
        migrationId: "integrity-check",
        version: 30,
        dbPath: paths[1],
        dbName: "Letters",
        message: "Database integrity check failed for Letters",
        code: "INTEGRITY_CHECK_FAILED",
      },
    ]);
    expect(paths.map(versionOf)).toEqual([CURRENT_VAULT_SCHEMA_VERSION, 30, 30]);
  });

  it("migrates a vault of which only the search index is damaged", async () => {
    const dbPath = earlyVaultFile(30, (vault) => {
      fillEarlyVault(vault);
      vault.raw.unsafeMode().exec("UPDATE fts_block_data SET block = zeroblob(length(block)) WHERE id > 10");
      expect(vault.raw.pragma("quick_check", { simple: true })).not.toBe("ok");
    });
    const result = await runMigrationPipelineTask(planFor({ dbPath, currentVersion: 30 }));
    expect(result).toMatchObject({ success: true });
  });

  it("keeps the steps before one that fails", async () => {
    const dbPath = earlyVaultFile(31, occupyNameOfRewinds);

    const result = await runMigrationPipelineTask(planFor({ dbPath, currentVersion: 31 }));

    expect(result.batches).toMatchObject([
      {
        success: false,
        previousVersion: 31,
        currentVersion: 33,
        migrationsApplied: [32, 33],
        error: { migrationId: "vault-v34", version: 34, code: "MIGRATION_FAILED" },
      },
    ]);
    expect(versionOf(dbPath)).toBe(33);
  });

  it("creates no file in place of one that is missing", async () => {
    const dbPath = join(tempFolder(), "vault.db");
    await expect(runMigrationPipelineTask(planFor({ dbPath, currentVersion: 30 }))).rejects.toThrow();
    expect(existsSync(dbPath)).toBe(false);
  });
});

describe("migrating in process", () => {
  it("answers the failure with the version that the vault has reached", async () => {
    const vault = earlyVault(32);
    occupyNameOfRewinds(vault);
    const result = await runVaultMigrationSteps(createWorkerDatabaseApiShim(vault), "vault-1");
    expect(result).toEqual({
      vaultId: "vault-1",
      previousVersion: 32,
      currentVersion: 33,
      migrationsApplied: [33],
      success: false,
      error: "no such column: datastore",
    });
  });

  it("leaves a vault of a newer application alone", async () => {
    const vault = earlyVault(0);
    vault.run("PRAGMA user_version = 99");
    const result = await runVaultMigrationSteps(createWorkerDatabaseApiShim(vault), "vault-1");
    expect(result).toMatchObject({ success: true, currentVersion: 99, migrationsApplied: [] });
  });
});
