import { existsSync } from "node:fs";
import { beforeEach, expect, it } from "vitest";
import type { DatabaseInfrastructure } from "../database-infrastructure.ts";
import { tempInfrastructure } from "../testing/temp-infrastructure.ts";
import { userContext } from "../testing/test-contexts.ts";
import { openUserVault } from "./open-user-vault.ts";

let dbInfra: DatabaseInfrastructure;

beforeEach(() => {
  dbInfra = tempInfrastructure({}, "vault-1a", "vault-2b");
  dbInfra.connectionManager.getConnection("vault-1a.db").run("CREATE TABLE note (text TEXT)");
});

const open = (reference?: string) =>
  openUserVault(reference, {
    dbInfra,
    contextService: { getActiveUserContext: async () => userContext("vault-1a", "vault-2b") },
  });

it.each(["vault-1a", "1a", "vault-1a.db"])("opens the user's vault by the name %s", async (reference) => {
  const vault = await open(reference);
  expect(vault).toMatchObject({ id: "vault-1a", path: "/vaults/vault-1a" });
  await vault.write((connection) => connection.run("INSERT INTO note VALUES ('bread')"));
  expect(vault.connect().all("SELECT text FROM note")).toEqual([{ text: "bread" }]);
});

it("refuses another user's vault, and no vault at all", async () => {
  await expect(open("vault-3c")).rejects.toThrow("Access denied to vault: 3c");
  await expect(open()).rejects.toThrow("No active vault selected");
});

it("puts no empty database in the place of a missing one", async () => {
  await expect(open("vault-2b")).rejects.toMatchObject({ code: "VAULT_DATABASE_MISSING" });
  expect(existsSync(dbInfra.connectionManager.getDatabasePath("vault-2b.db"))).toBe(false);
});
