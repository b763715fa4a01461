/*
 * Checks the vault registry against a temporary actors.db: what is stored and in which order it is
 * read, the single active vault of each owner, changes to vaults that aren't there, and who
 * controls the connection. Several tests read the registry again after a rejected write, to show
 * that nothing of it was kept.
 */
import { expect, it, vi } from "vitest";
import { addUser, tempActorsDatabase } from "../testing/temp-actors-database.ts";
import { tempInfrastructure } from "../testing/temp-infrastructure.ts";
import { VaultDatabaseSQLite } from "./vault-database-sqlite.ts";

/**
 * Takes vault ids with their owners. Each owner is added once, however many vaults they have, and
 * before the vaults that refer to them. Creation times count up from 1 in the order given, so the
 * last vault listed is the newest.
 */
async function registryOf(vaults: Readonly<Record<string, string>>) {
  const api = await tempActorsDatabase();
  for (const userId of new Set(Object.values(vaults))) addUser(api, userId);
  const registry = new VaultDatabaseSQLite(api.infra.connectionManager);
  let createdAt = 0;
  for (const [id, userId] of Object.entries(vaults)) {
    createdAt += 1;
    await registry.createVault({ ...vault(id, userId), createdAt, updatedAt: createdAt });
  }
  return { registry, api };
}

function vault(id: string, userId: string) {
  return { id, userId, name: id, path: `/data/${id}`, active: false, createdAt: 1, updatedAt: 1 };
}

it("answers vaults as they were stored, the newest first", async () => {
  const { registry } = await registryOf({ old: "ann", new: "ann", other: "bob" });
  // The plain record fits because "old" is listed first and so gets the creation time 1, which is
  // also the helper's default.
  expect(await registry.getVault("old")).toEqual(vault("old", "ann"));
  expect((await registry.getUserVaults("ann")).map(({ id }) => id)).toEqual(["new", "old"]);
  expect(await registry.getVault("none")).toBeNull();
  expect(await registry.getUserVaults("nobody")).toEqual([]);

  // A new id with a path already in use: paths must be unique too.
  const samePlace = { ...vault("copy", "ann"), path: "/data/old" };
  await expect(registry.createVault(samePlace)).rejects.toThrow("UNIQUE constraint failed: vaults.path");
  expect(await registry.getVault("copy")).toBeNull();
});

it("keeps one active vault for each owner", async () => {
  const { registry } = await registryOf({ first: "ann", second: "ann", other: "bob" });
  expect(await registry.getActiveVault("ann")).toBeNull();
  await registry.setActiveVault("other", "bob");
  await registry.setActiveVault("first", "ann");
  await registry.setActiveVault("second", "ann");
  // The newest comes first, so the true belongs to "second" and the false to "first", which had
  // been active before.
  expect((await registry.getUserVaults("ann")).map(({ active }) => active)).toEqual([true, false]);

  // By the time this fails, the vaults of "ann" have already been deactivated. That "second" is
  // still active afterwards shows that the whole write was undone.
  await expect(registry.setActiveVault("other", "ann")).rejects.toThrow(
    "Vault not found or not owned by user: other",
  );
  expect(await registry.getActiveVault("ann")).toMatchObject({ id: "second" });
  expect(await registry.getActiveVault("bob")).toMatchObject({ id: "other" });
});

it("changes and deletes only what is there", async () => {
  // Only Date is replaced, so real timers go on running for whatever waits on them.
  vi.useFakeTimers({ now: 1000, toFake: ["Date"] });
  const { registry } = await registryOf({ home: "ann" });
  await registry.updateVaultName("home", "Home");
  await registry.updateVaultPath("home", "/elsewhere");
  expect(await registry.getVault("home")).toMatchObject({
    name: "Home",
    path: "/elsewhere",
    updatedAt: 1000,
  });
  // The given time is stored in both fields, so updatedAt goes back from 1000 to 500.
  await registry.updateVaultLastAccessed("home", 500);
  expect(await registry.getVault("home")).toMatchObject({ lastAccessedAt: 500, updatedAt: 500 });
  await registry.deleteVault("home");
  await expect(registry.deleteVault("home")).rejects.toThrow("Vault not found: home");
  await expect(registry.updateVaultName("home", "")).rejects.toThrow("Vault not found: home");
  vi.useRealTimers();
});

it("uses an open connection that others close", async () => {
  expect(() => new VaultDatabaseSQLite(tempInfrastructure().connectionManager)).toThrow(
    "Database connection 'actors.db' not available. Ensure the connection is opened before use.",
  );
  const { registry, api } = await registryOf({ home: "ann" });
  // Closes nothing, as the read after it shows.
  registry.close();
  expect(await registry.getVault("home")).not.toBeNull();
  registry.releaseStatements();
  await expect(registry.deleteVault("home")).rejects.toThrow("released");
  // Read through the connection itself, which is still open: the refused deletion left the row in
  // place.
  expect(api.get("actors.db").all("SELECT id FROM vaults")).toEqual([{ id: "home" }]);
});
