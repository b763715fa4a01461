/*
 * Exercises the vault service and the path resolver together, on a database for tests and real
 * temporary folders. The tests cover what is registered, which folders appear on disk, and what
 * remains after a refusal.
 */
import { existsSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { describe, expect, it } from "vitest";
import { addUser, tempActorsDatabase } from "../../database/testing/temp-actors-database.ts";
import { VaultDatabaseSQLite } from "../../database/vault/vault-database-sqlite.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { VaultPathResolver } from "./vault-path-resolver.ts";
import { VaultService } from "./vault-service.ts";

/**
 * The resolver gets the same service, so it finds vaults that a test creates there. Each test
 * calls this for itself and starts with two users and no vaults.
 */
async function vaultService() {
  const api = await tempActorsDatabase();
  addUser(api, "anna");
  addUser(api, "ben");
  const appDataPath = tempFolder();
  const vaults = new VaultService(new VaultDatabaseSQLite(api.infra.connectionManager), { appDataPath });
  return { vaults, appDataPath, resolver: new VaultPathResolver(vaults) };
}

describe("VaultService", () => {
  it("moves a vault's data folder, but never its database", async () => {
    const { vaults, appDataPath } = await vaultService();
    const { id, path } = await vaults.createVault("anna", "Notes");
    expect(path).toBe(join(appDataPath, "vaults-data", id));
    expect(statSync(path).isDirectory()).toBe(true);

    // This folder is never created: the update changes only the record. The database path below
    // still derives from the application's folder.
    await vaults.updateVaultDataPath(id, "/elsewhere");
    expect(await vaults.getVaultInfo(id)).toMatchObject({
      name: "Notes",
      ownerId: "anna",
      active: false,
      dataPath: "/elsewhere",
      databasePath: join(appDataPath, "config", "vaults", id, `${id}.db`),
    });
  });

  it("gives no two vaults the same data folder", async () => {
    const { vaults } = await vaultService();
    // Neither "new" nor "place" exists yet; creating the vault makes both.
    const folder = join(tempFolder(), "new", "place");
    const { id } = await vaults.createVault("anna", "One", folder);
    // Creating the folder again is no error, so the refusal comes from registering the path a
    // second time.
    await expect(vaults.createVault("ben", "Two", folder)).rejects.toThrow("UNIQUE");
    expect(await vaults.getVaultIds()).toEqual([id]);
  });

  it("activates only a vault of the user", async () => {
    const { vaults } = await vaultService();
    const one = await vaults.createVault("anna", "One");
    const two = await vaults.createVault("anna", "Two");
    await vaults.setActiveVault(one.id, "anna");
    await vaults.setActiveVault(two.id, "anna");
    // The owner is compared before anything is activated, so the failed attempt leaves Anna's
    // choice as it was.
    await expect(vaults.setActiveVault(one.id, "ben")).rejects.toThrow(
      `Vault not found or not owned by user: ${one.id}`,
    );
    // Activating the second vault has replaced the first.
    expect(await vaults.getActiveVault("anna")).toEqual(two);
    expect(await vaults.getActiveVault("ben")).toBeNull();
  });

  it("claims a vault once, and only below its own folder", async () => {
    const { vaults, appDataPath } = await vaultService();
    const claimed = await vaults.claimVault("vault-lost", "Found", "anna");
    expect(claimed.path).toBe(join(appDataPath, "vaults-data", "vault-lost"));
    await expect(vaults.claimVault("vault-lost", "Again", "ben")).rejects.toThrow("UNIQUE");
    // The id becomes a folder name. Joined to "vaults-data", this one would climb two levels and
    // end beside the application's folder, which is where the check below looks.
    await expect(vaults.claimVault("../../escaped", "Bad", "anna")).rejects.toThrow(
      "Invalid vault ID format",
    );
    expect(existsSync(join(dirname(appDataPath), "escaped"))).toBe(false);

    // A file occupies the place of the vault's folder. `mkdir` accepts an existing folder when
    // recursive, but not a file, and it runs before the vault is registered, so no record is left.
    writeFileSync(join(appDataPath, "vaults-data", "vault-file"), "");
    await expect(vaults.claimVault("vault-file", "File", "anna")).rejects.toThrow("EEXIST");
    expect(await vaults.getVault("vault-file")).toBeNull();
  });
});

describe("VaultPathResolver", () => {
  it("leads into a vault's folder and back", async () => {
    const { vaults, resolver } = await vaultService();
    const { id, path } = await vaults.createVault("anna", "Notes");
    expect(await resolver.resolve(id, "/notes/a.md")).toBe(join(path, "notes", "a.md"));
    // An empty relative path means the vault's folder itself.
    expect(await resolver.resolveMany(id, ["", "b"])).toEqual([path, join(path, "b")]);
    expect(await resolver.relativize(id, join(path, "notes", "a.md"))).toBe(join("notes", "a.md"));
    expect(await resolver.relativize(id, path)).toBe("");
    // The name merely begins with two dots. A check that rejected everything starting with ".."
    // would wrongly turn it away.
    expect(await resolver.isWithinVault(id, join(path, "..draft"))).toBe(true);
    // As text, this sibling folder starts with the vault's path, so comparing prefixes without a
    // separator would let it in.
    expect(await resolver.isWithinVault(id, `${path}-2`)).toBe(false);
    expect(await resolver.isWithinVault("vault-unknown", path)).toBe(false);
    // The parent folder is outside, though the vault lies in it.
    await expect(resolver.relativize(id, dirname(path))).rejects.toThrow(
      `Path is not within vault: ${dirname(path)} (vault: ${path})`,
    );
    await expect(resolver.resolve("vault-unknown", "a")).rejects.toThrow("Vault not found: vault-unknown");
  });
});
