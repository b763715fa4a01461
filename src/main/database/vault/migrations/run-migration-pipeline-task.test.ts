import { closeSync, existsSync, openSync, writeSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { QueryConnection } from "../../connection/query-connection.ts";
import { tempFolder } from "../../testing/temp-infrastructure.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../schema/vault-schema-version.ts";
import { addRow } from "../testing/temp-vault.ts";
import { createWorkerDatabaseApiShim, migrationLogger } from "./migrate-vault-batch.ts";
import { runMigrationPipelineTask } from "./run-migration-pipeline-task.ts";
import { runVaultMigrationSteps } from "./run-vault-migration-steps.ts";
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

/** Version 32 refuses such a vault. */
function addEventsWithOnePackage(vault: QueryConnection): void {
  for (const _id of [1, 2]) {
    const event_id = addRow(vault, "event", { _id, type: 1 });
    addRow(vault, "event_import", {
      event_id,
      datastore_guid: "mail",
      event_package_path: "vault://v/datastores/mail/events/1/metadata.json",
    });
  }
}

function eraseTable(path: string, table: string): void {
  const vault = openVault(path);
  const { page } = vault.get<{ page: number }>(
    "SELECT rootpage AS page FROM sqlite_master WHERE name = ?",
    table,
  )!;
  const pageSize = vault.raw.pragma("page_size", { simple: true }) as number;
  vault.raw.close();
  const file = openSync(path, "r+");
  writeSync(file, Buffer.alloc(pageSize, 0xff), 0, pageSize, (page - 1) * pageSize);
  closeSync(file);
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

    expect(result).toMatchObject({ success: false, totalMigrations: 6, batches: [{ success: true }, {}] });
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

  it("keeps the steps before one that fails", async () => {
    const dbPath = earlyVaultFile(29, addEventsWithOnePackage);

    const result = await runMigrationPipelineTask(planFor({ dbPath, currentVersion: 29 }));

    expect(result.batches).toMatchObject([
      {
        success: false,
        previousVersion: 29,
        currentVersion: 31,
        migrationsApplied: [30, 31],
        error: { migrationId: "vault-v32", version: 32, code: "MIGRATION_FAILED" },
      },
    ]);
    expect(versionOf(dbPath)).toBe(31);
  });

  it("creates no file in place of one that is missing", async () => {
    const dbPath = join(tempFolder(), "vault.db");
    await expect(runMigrationPipelineTask(planFor({ dbPath, currentVersion: 30 }))).rejects.toThrow();
    expect(existsSync(dbPath)).toBe(false);
  });
});

describe("migrating in process", () => {
  it("answers the failure with the version that the vault has reached", async () => {
    const vault = earlyVault(30);
    addEventsWithOnePackage(vault);
    const result = await runVaultMigrationSteps(createWorkerDatabaseApiShim(vault), "vault-1");
    expect(result).toEqual({
      vaultId: "vault-1",
      previousVersion: 30,
      currentVersion: 31,
      migrationsApplied: [31],
      success: false,
      error: "UNIQUE constraint failed: event_import.datastore_guid, event_import.event_sequence",
    });
  });

  it("leaves a vault of a newer application alone", async () => {
    const vault = earlyVault(0);
    vault.run("PRAGMA user_version = 99");
    const result = await runVaultMigrationSteps(createWorkerDatabaseApiShim(vault), "vault-1");
    expect(result).toMatchObject({ success: true, currentVersion: 99, migrationsApplied: [] });
  });
});
