import { existsSync, mkdirSync, writeFileSync } from "node:fs";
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
import { ensureActorsDatabase } from "../bootstrap/ensure-actors-database.ts";
import { tempUserData } from "../bootstrap/testing/temp-user-data.ts";
import { provideTestShell } from "../bootstrap/testing/test-shell.ts";
import { MigrationPipelineStep } from "./migration-pipeline-step.ts";
import { getMigrationReadinessBarrier } from "./migration-readiness-barrier.ts";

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

it("stops at a vault that cannot be upgraded, keeps the copies, and finishes once the cause is gone", async () => {
  const [first, second, third] = ["vault-1", "vault-2", "vault-3"].map(addVault) as [string, string, string];
  fillEarlyVault(earlyVault(0, first));
  const broken = earlyVault(22, second);
  // In the way of version 34.
  broken.run("CREATE TABLE event_rewind (note TEXT)");
  earlyVault(30, third);
  const copies = [first, second].map((dbPath) => `${dbPath}.migration-backup`);

  await expect(new MigrationPipelineStep(logger).run()).rejects.toMatchObject({
    severity: "fatal",
    message: expect.stringMatching(/^Migration failed: no such column: .+\. Backup available at: /),
    userMessage: expect.stringContaining(copies[1]!),
  });
  expect([first, second, third].map(versionOf)).toEqual([CURRENT_VAULT_SCHEMA_VERSION, 33, 30]);
  expect(copies.map(versionOf)).toEqual([0, 22]);
  expect(getMigrationReadinessBarrier().isReady()).toBe(false);

  broken.run("DROP TABLE event_rewind");
  await new MigrationPipelineStep(logger).run();
  expect([second, third].map(versionOf)).toEqual([
    CURRENT_VAULT_SCHEMA_VERSION,
    CURRENT_VAULT_SCHEMA_VERSION,
  ]);
  expect(copies.map((path) => existsSync(path))).toEqual([false, false]);
  expect(logger.info).toHaveBeenLastCalledWith("Vault schema verification complete", {
    vaultsChecked: 3,
    vaultsWithDrift: 0,
  });
  await getMigrationReadinessBarrier().whenReady();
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

it("changes nothing when the disk is too small for the copies", async () => {
  const dbPath = addVault("vault-1");
  earlyVault(7, dbPath);
  provideTestShell(folder, { system: { freeBytes: async () => 2000 } as unknown as Shell["system"] });

  await expect(new MigrationPipelineStep(logger).run()).rejects.toMatchObject({
    message: expect.stringMatching(
      /^Migration failed: Insufficient disk space for backup of Name of vault-1\. Required: \d.* KB, Available: 2\.0 KB\.$/,
    ),
    userMessage: expect.stringContaining("Free some"),
  });
  expect(versionOf(dbPath)).toBe(7);
});

it("leaves damaged, missing and newer vaults alone and keeps what a damaged one has as a copy", async () => {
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
  expect([damaged, newer].map((dbPath) => existsSync(`${dbPath}.migration-backup`))).toEqual([true, false]);
});

it("stops once at a damaged vault that needs an upgrade, and then goes on with the others", async () => {
  const [damaged, sound] = ["vault-1", "vault-2"].map(addVault) as [string, string];
  for (const dbPath of [damaged, sound]) earlyVault(30, dbPath).raw.close();
  eraseTable(damaged, "event");

  await expect(new MigrationPipelineStep(logger).run()).rejects.toMatchObject({
    message: expect.stringContaining(
      "Migration failed: Database integrity check failed for Name of vault-1.",
    ),
    userMessage: expect.stringContaining("Start Kestrune again to use your other vaults"),
  });
  await new MigrationPipelineStep(logger).run();
  expect(versionOf(sound)).toBe(CURRENT_VAULT_SCHEMA_VERSION);
  expect(logger.warn).toHaveBeenCalledWith("MigrationPipelineStep: Vaults with corrupted DBs", {
    vaults: ["Name of vault-1"],
  });
});
