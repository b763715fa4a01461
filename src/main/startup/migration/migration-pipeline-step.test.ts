import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import Database from "better-sqlite3";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { fillEarlyVault } from "../../database/vault/migrations/testing/early-vault.ts";
import { eraseTable } from "../../database/vault/migrations/testing/erase-table.ts";
import { earlyVault } from "../../database/vault/migrations/testing/open-vault.ts";
import {
  probeVaultDatabase,
  readDatabase,
  vaultDatabasePath,
} from "../../database/vault/probe-vault-database.ts";
import { STORED_INDEXES } from "../../database/vault/schema/outdated-vault-indexes.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../../database/vault/schema/vault-schema-version.ts";
import { findClosedVault, reopenVault } from "../../database/vault/upgrade/closed-vaults.ts";
import { ensureActorsDatabase } from "../bootstrap/ensure-actors-database.ts";
import { tempUserData } from "../bootstrap/testing/temp-user-data.ts";
import { provideTestShell } from "../bootstrap/testing/test-shell.ts";
import { MigrationPipelineStep } from "./migration-pipeline-step.ts";
import { getMigrationReadinessBarrier } from "./migration-readiness-barrier.ts";
import { verifyVaultSchema } from "./verify-vault-schema.ts";

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };

let api: DatabaseAPI;
let folder: string;

beforeEach(async () => {
  vi.clearAllMocks();
  ({ api, folder } = tempUserData());
  await ensureActorsDatabase(api, folder);
  provideTestShell(folder);
  onTestFinished(() => providePlatformShell(undefined));
});

/** Registers a vault and answers the path of its database, which does not exist yet. */
function addVault(id: string): string {
  const sql = "INSERT INTO vaults (id, name, path, created_at, updated_at) VALUES (?, ?, ?, 1, 1)";
  api.get("actors.db").run(sql, id, `Name of ${id}`, id);
  const dbPath = vaultDatabasePath(folder, id);
  mkdirSync(dirname(dbPath), { recursive: true });
  return dbPath;
}

const versionOf = (dbPath: string) => probeVaultDatabase(dbPath).version;

it("goes on after a vault that cannot be upgraded, keeps that closed, and upgrades it once the cause is gone", async () => {
  const [first, second, third] = ["vault-1", "vault-2", "vault-3"].map(addVault) as [string, string, string];
  fillEarlyVault(earlyVault(0, first));
  const broken = earlyVault(22, second);
  // In the way of version 34.
  broken.run("CREATE TABLE event_rewind (note TEXT)");
  earlyVault(30, third);
  const open = () => api.vault("vault-2").all("SELECT * FROM datastore");

  await new MigrationPipelineStep(logger).run();
  expect([first, second, third].map(versionOf)).toEqual([
    CURRENT_VAULT_SCHEMA_VERSION,
    22,
    CURRENT_VAULT_SCHEMA_VERSION,
  ]);
  expect(open).toThrow("stays closed");
  expect(readdirSync(dirname(second)).filter((name) => name.includes("backup"))).toEqual([]);
  await getMigrationReadinessBarrier().whenReady();

  broken.run("DROP TABLE event_rewind");
  await new MigrationPipelineStep(logger).run();
  expect(versionOf(second)).toBe(CURRENT_VAULT_SCHEMA_VERSION);
  expect(open()).toEqual([]);
  await verifyVaultSchema({ appDataPath: folder, logger });
  expect(logger.info).toHaveBeenLastCalledWith("Vault schema verification complete", {
    vaultsChecked: 3,
    vaultsWithDrift: 0,
  });
});

it("gives a vault of an earlier build the indexes that are defined now", async () => {
  const dbPath = addVault("vault-1");
  earlyVault(0, dbPath);
  const findIndexes = () => readDatabase(dbPath, (vault) => vault.prepare(STORED_INDEXES).all());
  await new MigrationPipelineStep(logger).run();
  const current = findIndexes();
  const vault = new Database(dbPath);
  vault.exec(`DROP INDEX idx_block_nav_tree; DROP INDEX idx_block_mtime;
    CREATE INDEX idx_block_mtime ON block(mtime, is_entry)`);
  vault.close();

  await new MigrationPipelineStep(logger).run();
  expect(findIndexes()).toEqual(expect.arrayContaining(current));
  expect(versionOf(dbPath)).toBe(CURRENT_VAULT_SCHEMA_VERSION);
});

it("leaves a vault for whose copy there is no room, and goes on", async () => {
  const [large, small] = ["vault-1", "vault-2"].map(addVault) as [string, string];
  earlyVault(7, large);
  // Needs no copy.
  earlyVault(30, small);
  provideTestShell(folder, { system: { freeBytes: async () => 2000 } as unknown as Shell["system"] });

  await new MigrationPipelineStep(logger).run();
  expect([large, small].map(versionOf)).toEqual([7, CURRENT_VAULT_SCHEMA_VERSION]);
  expect(findClosedVault(large)?.failure?.message).toMatch(
    /^Insufficient disk space for backup of Name of vault-1\. Required: \d.* kB, Available: 2 kB$/,
  );
});

it("leaves damaged, missing and newer vaults alone, and the copies from before earlier upgrades", async () => {
  const [damaged, , newer] = ["vault-1", "vault-2", "vault-3"].map(addVault) as [string, string, string];
  writeFileSync(damaged, "no database".repeat(100));
  for (const dbPath of [damaged, newer]) writeFileSync(`${dbPath}.migration-backup`, "copy");
  earlyVault(CURRENT_VAULT_SCHEMA_VERSION, newer).run("PRAGMA user_version = 99");

  await new MigrationPipelineStep(logger).run();

  expect(logger.warn.mock.calls).toEqual([
    ["MigrationPipelineStep: Vaults with missing DB files", { vaults: ["Name of vault-2"] }],
    ["MigrationPipelineStep: Vaults with corrupted DBs", { vaults: ["Name of vault-1"] }],
  ]);
  expect(versionOf(newer)).toBe(99);
  expect([damaged, newer].map((dbPath) => existsSync(`${dbPath}.migration-backup`))).toEqual([true, true]);
});

it("leaves a damaged vault that needs an upgrade closed, also at later starts", async () => {
  const [damaged, sound] = ["vault-1", "vault-2"].map(addVault) as [string, string];
  for (const dbPath of [damaged, sound]) earlyVault(30, dbPath).raw.close();
  eraseTable(damaged, "event");

  await new MigrationPipelineStep(logger).run();
  expect(versionOf(sound)).toBe(CURRENT_VAULT_SCHEMA_VERSION);
  expect(findClosedVault(damaged)?.failure?.code).toBe("INTEGRITY_CHECK_FAILED");

  reopenVault(damaged);
  await new MigrationPipelineStep(logger).run();
  expect(logger.warn).toHaveBeenCalledWith("MigrationPipelineStep: Vaults with corrupted DBs", {
    vaults: ["Name of vault-1"],
  });
  expect(findClosedVault(damaged)?.failure?.code).toBe("INTEGRITY_CHECK_FAILED");
});
