/*
 * Runs the migration worker's task against real database files in temporary folders, and the step
 * runner beneath it against vaults opened directly. Each test builds a vault of an early version,
 * often damages it or blocks a later step, then compares the answer with what the database holds
 * afterwards. The two levels differ on failure: the task leaves a vault at its starting version,
 * while the step runner keeps the steps that succeeded before.
 */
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

/**
 * The connection is closed before the path is handed out, so that the task opens a finished file
 * which no one else holds.
 */
function earlyVaultFile(version: number, prepare: (vault: QueryConnection) => void = () => {}): string {
  const path = join(tempFolder(), "vault.db");
  const vault = earlyVault(version, path);
  prepare(vault);
  vault.raw.close();
  return path;
}

/** Version 34 cannot bring such a vault forward. */
function occupyNameOfRewinds(vault: QueryConnection): void {
  // The table has the expected name but no datastore column, which is what the failing step then
  // complains about.
  vault.run("CREATE TABLE event_rewind (note TEXT)");
}

function versionOf(path: string): unknown {
  return openVault(path).raw.pragma("user_version", { simple: true });
}

describe("the migration worker", () => {
  it("leaves a damaged vault as it was and goes on with those after it", async () => {
    const paths = [30, 30, 30].map((version) => earlyVaultFile(version));
    // The damaged vault stands in the middle, so the test shows both that earlier work is kept and
    // that later work still happens.
    eraseTable(paths[1]!, "event");

    const result = await runMigrationPipelineTask(
      planFor(...paths.map((dbPath) => ({ dbPath, currentVersion: 30 }))),
    );

    // Each sound vault takes one step per version after 30. The damaged one adds nothing to the
    // sum, hence twice the distance and not three times.
    expect(result).toMatchObject({
      success: false,
      totalMigrations: 2 * (CURRENT_VAULT_SCHEMA_VERSION - 30),
      batches: [{ success: true }, { success: false }, { success: true }],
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
    expect(paths.map(versionOf)).toEqual([CURRENT_VAULT_SCHEMA_VERSION, 30, CURRENT_VAULT_SCHEMA_VERSION]);
  });

  it.each<[string, (vault: QueryConnection) => void]>([
    ["says nothing of its form", ({ raw }) => raw.exec("DELETE FROM fts_block_config")],
    ["lacks a table", ({ raw }) => raw.exec("DROP TABLE fts_block_config")],
    ["holds nonsense", ({ raw }) => raw.exec("UPDATE fts_block_data SET block = zeroblob(length(block))")],
  ])("builds a search index anew that %s", async (_, damage) => {
    const dbPath = earlyVaultFile(30, (vault) => {
      fillEarlyVault(vault);
      // The tables behind an FTS5 index are shadow tables, which SQLite's defensive mode protects
      // from ordinary writes. Unsafe mode lifts that, so the damage can be done.
      vault.raw.unsafeMode();
      damage(vault);
    });
    await expectMigrated(dbPath);
  });

  it("builds a search index anew whose pages are damaged", async () => {
    const dbPath = earlyVaultFile(30, fillEarlyVault);
    // Unlike the cases above, this spoils the file after the vault is closed, not through SQL on
    // an open connection.
    eraseTable(dbPath, "fts_block_data");
    await expectMigrated(dbPath);
  });

  it("leaves a vault as it was when one of its steps fails", async () => {
    const dbPath = earlyVaultFile(31, occupyNameOfRewinds);

    const result = await runMigrationPipelineTask(planFor({ dbPath, currentVersion: 31 }));

    // Versions 32 and 33 come before the failing 34, yet neither is reported as applied: the batch
    // counts as a whole or not at all.
    expect(result.batches).toMatchObject([
      {
        success: false,
        previousVersion: 31,
        currentVersion: 31,
        migrationsApplied: [],
        error: { migrationId: "vault-v34", version: 34, code: "MIGRATION_FAILED" },
      },
    ]);
    expect(versionOf(dbPath)).toBe(31);
  });

  it("creates no file in place of one that is missing", async () => {
    const dbPath = join(tempFolder(), "vault.db");
    const result = await runMigrationPipelineTask(planFor({ dbPath, currentVersion: 30 }));
    expect(result.errors).toMatchObject([{ code: "DATABASE_UNUSABLE", dbPath }]);
    // Opening a path creates an empty database there by default, so the error code alone wouldn't
    // prove that the disk was left untouched.
    expect(existsSync(dbPath)).toBe(false);
  });
});

async function expectMigrated(dbPath: string): Promise<void> {
  const result = await runMigrationPipelineTask(planFor({ dbPath, currentVersion: 30 }));
  expect(result).toMatchObject({ success: true });
  const vault = openVault(dbPath);
  // Success alone doesn't show that the index was filled again. Finding a word by search does.
  expect(vault.all("SELECT rowid FROM fts_block('plums')")).toEqual([{ rowid: 2 }]);
}

describe("migrating step by step", () => {
  it("answers the failure with the version that the vault has reached", async () => {
    const vault = earlyVault(32);
    occupyNameOfRewinds(vault);
    const result = await runVaultMigrationSteps(createWorkerDatabaseApiShim(vault), "vault-1");
    // Starting from 32, step 33 succeeds and stays, then 34 fails. The version is therefore 33,
    // though the run as a whole is a failure.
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
    // From 99 up to the current version there is nothing to select, so the run succeeds without a
    // step.
    vault.run("PRAGMA user_version = 99");
    const result = await runVaultMigrationSteps(createWorkerDatabaseApiShim(vault), "vault-1");
    expect(result).toMatchObject({ success: true, currentVersion: 99, migrationsApplied: [] });
  });
});
