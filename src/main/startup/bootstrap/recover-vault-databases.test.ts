/*
 * Runs the recovery of vault databases on real files in a temporary user-data folder, and checks
 * the reported losses as well as what is left on disk. Each test registers vaults in actors.db,
 * gives each a database with one datasource row, closes connections as a quitting application
 * would, and then damages or removes files. After that the recovery plays the part of the next
 * start.
 */
import { copyFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { listSetAsideDatabases } from "../../database/set-aside-database.ts";
import { initializeVaultDatabase } from "../../database/vault/initialize-vault-database.ts";
import { listKeptDatastoreFolders } from "../../database/vault/kept-datastore-folders.ts";
import { vaultDatabasePath } from "../../database/vault/probe-vault-database.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../../database/vault/schema/vault-schema-version.ts";
import { addRow } from "../../database/vault/testing/temp-vault.ts";
import { bootstrapLogger } from "./bootstrap-logger.ts";
import { ensureActorsDatabase } from "./ensure-actors-database.ts";
import { defaultVaultDataPath } from "./first-launch.ts";
import { recoverVaultDatabases } from "./recover-vault-databases.ts";
import { tempUserData } from "./testing/temp-user-data.ts";

let api: DatabaseAPI;
let folder: string;

beforeEach(async () => {
  // Vaults that fail to recover are logged as errors, which is expected here and would only
  // clutter the output.
  vi.spyOn(bootstrapLogger, "error").mockImplementation(() => {});
  ({ api, folder } = tempUserData());
  await ensureActorsDatabase(api, folder);
});

async function addVault(id: string, path = defaultVaultDataPath(folder, id)): Promise<string> {
  // The row has no last_accessed_at, so the recovery takes the vault for one that was never opened
  // unless a test sets that column.
  const sql = "INSERT INTO vaults (id, name, path, created_at, updated_at) VALUES (?, ?, ?, 1, 1)";
  api.get("actors.db").run(sql, id, id, path);
  await initializeVaultDatabase(api, id);
  addRow(api.vault(id), "datasource", { name: "mail" });
  return vaultDatabasePath(folder, id);
}

/** Closes the vault as the end of the application does. */
function close(id: string): Promise<void> {
  return api.infra.connectionManager.closeConnection(`${id}.db`);
}

it("replaces lost databases, keeps what was imported and touches no other vault", async () => {
  // This folder is the only trace of an import, and it alone makes the loss of vault-1 worth
  // reporting.
  const imports = join(defaultVaultDataPath(folder, "vault-1"), "datastores/mail-guid");
  mkdirSync(imports, { recursive: true });
  const [missing, emptied, damaged, sound] = await Promise.all(
    ["vault-1", "vault-2", "vault-3", "vault-4"].map((id) => addVault(id)),
  );
  // vault-4 stays open on purpose: its write-ahead log must survive the recovery of the others.
  for (const id of ["vault-1", "vault-2", "vault-3"]) await close(id);
  rmSync(missing!);
  writeFileSync(emptied!, "");
  // Content that is no database differs from an empty file: the recovery must leave it as it is,
  // not replace it.
  writeFileSync(damaged!, "not a database".repeat(100));

  const losses = await recoverVaultDatabases(api, folder);

  // vault-2 got a new database too, but with no imports and no earlier use nothing was lost, so it
  // is not reported.
  expect(losses).toMatchObject([{ vaultName: "vault-1", outcome: "emptied", dbPath: missing }]);
  for (const id of ["vault-1", "vault-2"]) {
    const vault = api.vault(id);
    expect(vault.get("PRAGMA user_version")).toEqual({ user_version: CURRENT_VAULT_SCHEMA_VERSION });
    expect(vault.all("SELECT name FROM datasource")).toEqual([]);
  }
  expect(listKeptDatastoreFolders(api.vault("vault-1"))).toEqual(["mail-guid"]);
  expect(readFileSync(damaged!, "utf8")).toMatch(/^not a database/);
  // Its rows are still in the write-ahead log only.
  expect(existsSync(`${sound}-wal`)).toBe(true);
  expect(api.vault("vault-4").all("SELECT name FROM datasource")).toEqual([{ name: "mail" }]);
  // A second run finds a file for every vault that needs no replacing, so it reports nothing.
  expect(await recoverVaultDatabases(api, folder)).toEqual([]);
});

it("makes no empty database while there is a copy from before an upgrade", async () => {
  const [missing, emptied] = await Promise.all(["vault-1", "vault-2"].map((id) => addVault(id)));
  for (const id of ["vault-1", "vault-2"]) await close(id);
  copyFileSync(missing!, `${missing}.migration-backup.first`);
  rmSync(missing!);
  // The copy's content plays no part: its mere presence keeps the recovery from making an empty
  // database.
  writeFileSync(`${emptied}.migration-backup`, "damaged as well");
  writeFileSync(emptied!, "");

  // The second round shows that the outcome lasts: the first leaves no database file behind, so
  // both vaults count as missing again.
  for (const _start of ["first", "second"]) {
    const losses = await recoverVaultDatabases(api, folder);
    expect(losses.map(({ outcome }) => outcome)).toEqual(["copied", "copied"]);
    for (const id of ["vault-1", "vault-2"]) expect(() => api.vault(id)).toThrow("there is a copy");
  }
  // The empty file of vault-2 was moved out of the way, which is why neither path exists.
  expect([missing, emptied].map((path) => existsSync(path!))).toEqual([false, false]);
});

it("waits for folders that were moved or are on a drive, and goes on with the next vault", async () => {
  const away = await addVault("vault-1", "/drive/that/is/not/connected");
  const moved = await addVault("vault-2");
  const here = await addVault("vault-3");
  // Having been opened once, vault-2 is no longer new, so its absent folder is a failure and is
  // not created. vault-3 was never opened and has the default path, so its folder may be made.
  api.get("actors.db").run("UPDATE vaults SET last_accessed_at = 1 WHERE id = 'vault-2'");
  for (const id of ["vault-1", "vault-2", "vault-3"]) await close(id);
  // Removes the whole folder around each database, so the recovery has to create that one again as
  // well.
  for (const dbPath of [away, here]) rmSync(dirname(dbPath), { recursive: true });
  writeFileSync(moved, "");

  expect(await recoverVaultDatabases(api, folder)).toMatchObject([
    { vaultName: "vault-1", outcome: "failed" },
    { vaultName: "vault-2", outcome: "failed" },
  ]);
  expect([away, here].map((path) => existsSync(path))).toEqual([false, true]);
  expect(existsSync(defaultVaultDataPath(folder, "vault-2"))).toBe(false);
  // Each start would leave another one.
  expect(listSetAsideDatabases(moved)).toEqual([]);
});
