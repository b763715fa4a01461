import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { VaultRepairIpcChannel } from "../../../../shared/channels/vault-repair.ts";
import { DatabaseAPI } from "../../database/database-api.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import { appContext } from "../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../database/vault/initialize-vault-database.ts";
import { keepDatastoreFolders } from "../../database/vault/kept-datastore-folders.ts";
import { migrationBackupPath } from "../../database/vault/migration-backup-files.ts";
import { earlyVault } from "../../database/vault/migrations/testing/open-vault.ts";
import { readDatabase } from "../../database/vault/probe-vault-database.ts";
import { addRow } from "../../database/vault/testing/temp-vault.ts";
import { closeVault } from "../../database/vault/upgrade/closed-vaults.ts";
import { writeFiles } from "../../features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { startSubsystem } from "../testing/start-subsystem.ts";
import { getVaultCommitGate } from "../vault/write-gate/get-vault-commit-gate.ts";
import { VaultRepairSubsystem } from "./vault-repair-subsystem.ts";

const VAULT_ID = "vault-1a";

let api: DatabaseAPI;
let appDataPath: string;
let databasePath: string;
let ask: (channel: string) => Promise<unknown>;
const application = { relaunch: vi.fn(), quit: vi.fn() };
const isRestartAgreed = vi.fn<() => Promise<boolean>>();
const close = () => api.infra.connectionManager.closeConnection(`${VAULT_ID}.db`);

/** Overwrites a page of the blocks, while the file's beginning stays as it is. */
function damageInMiddle(): void {
  const bytes = readFileSync(databasePath);
  const place = bytes.indexOf("a text of the vault");
  const page = place - (place % 4096);
  writeFileSync(databasePath, bytes.fill(0xff, page, page + 4096));
}

const readSources = () =>
  readDatabase(databasePath, (vault) => vault.prepare("SELECT name FROM datasource").pluck().all());

beforeEach(async () => {
  appDataPath = tempFolder();
  const infrastructure = tempInfrastructure({ vaultsBasePath: join(appDataPath, "config/vaults") });
  api = new DatabaseAPI(appContext(), infrastructure);
  databasePath = infrastructure.connectionManager.getDatabasePath(`${VAULT_ID}.db`);
  await initializeVaultDatabase(api, VAULT_ID);
  addRow(api.vault(VAULT_ID), "datasource", { name: "a text of the vault" });
  const started = await startSubsystem(
    (eventBus) =>
      new VaultRepairSubsystem(eventBus, {
        vaults: {
          getVaultInfo: async () => ({ databasePath, dataPath: "/files" }) as never,
          getVault: async () => null,
          getVaultDatabasePath: () => databasePath,
          config: { appDataPath },
        },
        connections: infrastructure.connectionManager,
        application,
        isRestartAgreed,
      }),
  );
  ask = (channel) => started.ask(channel, { vaultId: VAULT_ID });
});

it.each<[string, string, () => void]>([
  ["sound", "sound", () => {}],
  ["damaged in the middle", "damaged", damageInMiddle],
  ["empty", "damaged", () => writeFileSync(databasePath, "")],
  ["no database", "damaged", () => writeFileSync(databasePath, "x".repeat(9000))],
  ["of a newer version", "newer", () => void api.vault(VAULT_ID).raw.pragma("user_version = 9999")],
])("says of a vault whose file is %s that it is %s", async (_, state, spoil) => {
  await close();
  spoil();
  expect(await ask(VaultRepairIpcChannel.EXAMINE)).toEqual({ state, file: databasePath, folder: "/files" });
});

it("checks a large vault as well", async () => {
  const vault = api.vault(VAULT_ID);
  vault.run("CREATE TABLE filler AS SELECT zeroblob(5000000) AS bytes");
  await close();
  expect(await ask(VaultRepairIpcChannel.EXAMINE)).toMatchObject({ state: "sound" });
  damageInMiddle();
  expect(await ask(VaultRepairIpcChannel.EXAMINE)).toMatchObject({ state: "damaged" });
});

it("puts a copy in the place of a database that is gone, also after a first try that fails", async () => {
  await close();
  renameSync(databasePath, migrationBackupPath(databasePath));
  expect(await ask(VaultRepairIpcChannel.EXAMINE)).toMatchObject({
    state: "damaged",
    backupTime: expect.any(Number),
  });
  isRestartAgreed.mockResolvedValueOnce(true).mockResolvedValueOnce(true);
  // In the way, as a full drive would be.
  mkdirSync(`${databasePath}.new/folder`, { recursive: true });
  await expect(ask(VaultRepairIpcChannel.PUT_BACKUP_BACK)).rejects.toThrow();
  expect(() => api.vault(VAULT_ID)).toThrow("there is a copy");
  rmSync(`${databasePath}.new`, { recursive: true });
  await ask(VaultRepairIpcChannel.PUT_BACKUP_BACK);
  expect(readSources()).toEqual(["a text of the vault"]);
  expect(existsSync(migrationBackupPath(databasePath))).toBe(true);
});

it("puts a sound copy back, keeps the damaged file and starts again, if the user agrees to that", async () => {
  await close();
  await expect(ask(VaultRepairIpcChannel.PUT_BACKUP_BACK)).rejects.toThrow("no copy");
  const backupPath = migrationBackupPath(databasePath);
  copyFileSync(databasePath, backupPath);
  damageInMiddle();
  const damaged = readFileSync(databasePath);
  expect(await ask(VaultRepairIpcChannel.EXAMINE)).toMatchObject({ backupTime: expect.any(Number) });

  isRestartAgreed.mockResolvedValueOnce(false).mockResolvedValueOnce(true);
  expect(await ask(VaultRepairIpcChannel.PUT_BACKUP_BACK)).toEqual({});
  expect(readFileSync(databasePath)).toEqual(damaged);
  const { keptPath } = (await ask(VaultRepairIpcChannel.PUT_BACKUP_BACK)) as { keptPath: string };
  expect(readFileSync(keptPath)).toEqual(damaged);
  expect(readSources()).toEqual(["a text of the vault"]);
  // It waits for the start that upgrades it.
  expect(() => api.vault(VAULT_ID)).toThrow("is being brought up to date");
  await vi.waitFor(() => expect(application.quit).toHaveBeenCalledOnce());
  expect(application.relaunch).toHaveBeenCalledOnce();
});

it("upgrades a vault that had to stay closed, once nothing prevents it any more", async () => {
  await close();
  rmSync(databasePath);
  const vault = earlyVault(33, databasePath);
  // In the way of version 34.
  vault.run("CREATE TABLE event_rewind (note TEXT)");
  closeVault(databasePath, { code: "MIGRATION_FAILED", message: "no such column" });
  const outdated = { state: "outdated", file: databasePath, obstacle: "no such column" };
  expect(await ask(VaultRepairIpcChannel.EXAMINE)).toMatchObject(outdated);
  expect(await ask(VaultRepairIpcChannel.UPGRADE)).toMatchObject({ state: "outdated" });
  expect(() => api.vault(VAULT_ID)).toThrow("stays closed");

  vault.run("DROP TABLE event_rewind");
  const gate = getVaultCommitGate();
  await gate.acquire(VAULT_ID, "manual");
  const upgrade = ask(VaultRepairIpcChannel.UPGRADE);
  // A rebuild, which must not find its old database changed.
  await vi.waitFor(() => expect(gate.waitingCount(VAULT_ID)).toBe(1));
  gate.release(VAULT_ID);
  expect(await upgrade).toMatchObject({ state: "sound" });
  expect(api.vault(VAULT_ID).all("SELECT * FROM event_rewind")).toEqual([]);
});

it("tells what a vault has lost with its database, and what its folder still holds", async () => {
  for (const [guid, totalBlocks] of Object.entries({ notes: 7, letters: 8 })) {
    writeFiles(join(appDataPath, "vaults-data", VAULT_ID, "datastores", guid, "events/1"), {
      "metadata.json": { datasourceName: "markdown", stats: { totalBlocks } },
      "blocks.csv": "sourceUid",
    });
  }
  const vault = api.vault(VAULT_ID);
  const datasource = Number(addRow(vault, "datasource", { name: "markdown" }));
  const letters = addRow(vault, "datastore", { guid: "letters", name: "Letters", datasource });
  const examine = () => ask(VaultRepairIpcChannel.EXAMINE);
  const list = () => ask(VaultRepairIpcChannel.LIST_REBUILDABLE);
  // As after a copy from before these imports was put back.
  expect(await examine()).toMatchObject({ state: "sound" });
  expect(await list()).toMatchObject({ missingCount: 2, isDatabaseLost: false });
  keepDatastoreFolders(vault, ["notes"]);
  expect(await examine()).toMatchObject({ state: "emptied" });
  expect(await list()).toMatchObject({
    sources: expect.arrayContaining([expect.objectContaining({ guid: "notes", blockCount: 7 })]),
    missingCount: 2,
    isDatabaseLost: true,
  });
  addRow(vault, "block", { datastore: letters });
  expect(await list()).toMatchObject({ missingCount: 1 });
  // As a rebuild leaves one that it couldn't read.
  addRow(vault, "datastore", { guid: "notes", name: "Notes", datasource, status: "pending" });
  expect(await examine()).toMatchObject({ state: "sound" });
  expect(await list()).toMatchObject({ missingCount: 1, isDatabaseLost: false });
  addRow(vault, "event_delete", { event_id: addRow(vault, "event", { type: 3 }), datastore_guid: "notes" });
  vault.run("DELETE FROM datastore WHERE guid = 'notes'");
  expect(await list()).toMatchObject({ missingCount: 0 });
  await close();
  writeFileSync(databasePath, "x".repeat(9000));
  expect(await list()).toMatchObject({ missingCount: 2, isDatabaseLost: false, records: null });
});
