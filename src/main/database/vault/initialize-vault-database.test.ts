/*
 * Follows a vault's database through creation, replacement, a failure halfway and deletion, then
 * checks who may reach it and how its full-text index is repaired. Most tests get an api of their
 * own from newApi and look at the outcome both in the result and in the file or schema itself. The
 * test of access instead shares one infrastructure among several contexts, since only the actor
 * may differ there.
 */
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it, vi } from "vitest";
import type { DatabaseOperation } from "../access/database-operation.ts";
import { QueryConnection } from "../connection/query-connection.ts";
import type { ExecutionContext } from "../context/execution-context.ts";
import { DatabaseAPI } from "../database-api.ts";
import { PermissionDeniedError } from "../database-errors.ts";
import { addUser, addVault, tempActorsDatabase } from "../testing/temp-actors-database.ts";
import { tempInfrastructure } from "../testing/temp-infrastructure.ts";
import { agentContext, appContext, pluginContext, userContext } from "../testing/test-contexts.ts";
import { checkVaultAccess } from "./check-vault-access.ts";
import { deleteVaultDatabase } from "./delete-vault-database.ts";
import { initializeVaultDatabase } from "./initialize-vault-database.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "./schema/vault-schema-version.ts";
import { expectKnownEntries } from "./testing/expect-known-entries.ts";
import { addRow } from "./testing/temp-vault.ts";
import { addVaultFts, hasVaultFts, rebuildVaultFts } from "./vault-full-text.ts";

const VAULT = "vault-1a";

/**
 * The version is read anew at each call of versionOf. The creation sets it as its last step inside
 * the transaction, so 0 means that no schema was committed.
 */
function newApi() {
  const api = new DatabaseAPI(appContext(), tempInfrastructure());
  const path = api.infra.connectionManager.getDatabasePath(`${VAULT}.db`);
  return { api, path, versionOf: () => api.vaultRaw(VAULT).pragma("user_version", { simple: true }) };
}

it("creates a vault in its newest form and never replaces one unasked", async () => {
  const { api, path, versionOf } = newApi();
  const result = await initializeVaultDatabase(api, VAULT);
  expect(result).toMatchObject({
    database: "vault-1a.db",
    vaultId: VAULT,
    migrationsRun: true,
    indexesCreated: true,
    ftsCreated: true,
  });
  expect(result.tablesCreated).toBeGreaterThan(50);
  expect(versionOf()).toBe(CURRENT_VAULT_SCHEMA_VERSION);
  expect(api.getAvailableTables("vault-1a.db")).toContain("block");

  // This row marks the first file: it has to outlive the refused second creation and be gone after
  // the overwrite.
  api.vault(VAULT).run("INSERT INTO tag (guid, name, ctime, mtime) VALUES ('1', 'Travel', 1, 1)");
  // The message has two layers: makeRoom tells of the existing file, and initializeVaultDatabase
  // puts its own prefix and code around that.
  await expect(initializeVaultDatabase(api, VAULT)).rejects.toMatchObject({
    code: "VAULT_INIT_ERROR",
    message:
      "Failed to initialize vault database: " +
      `Vault database already exists: ${path}. Use overwrite: true to recreate.`,
  });
  expect(api.vault(VAULT).all("SELECT name FROM tag")).toEqual([{ name: "Travel" }]);

  await initializeVaultDatabase(api, VAULT, { overwrite: true });
  expect(api.vault(VAULT).all("SELECT name FROM tag")).toEqual([]);
});

it("creates nothing in a database that is to stay empty", async () => {
  const { api, versionOf } = newApi();
  // Indexes and full-text search are on by default, yet without the tables neither is created, and
  // the result has to say so.
  const result = await initializeVaultDatabase(api, VAULT, { runMigrations: false });
  expect(result).toMatchObject({
    migrationsRun: false,
    indexesCreated: false,
    ftsCreated: false,
    tablesCreated: 0,
  });
  expect(versionOf()).toBe(0);
});

it("leaves no half of a schema behind when the creation fails", async () => {
  const { api, versionOf } = newApi();
  // Kept from before the spy, because a call through the prototype would land in the replacement
  // again and never end.
  const run = QueryConnection.prototype.run;
  // A plain function, as the replacement needs the connection it was called on as its this.
  const failing = vi.spyOn(QueryConnection.prototype, "run").mockImplementation(function (
    this: QueryConnection,
    query,
    ...parameters
  ) {
    // Views come after the tables and indexes, so the failure strikes when much of the schema is
    // already there to be rolled back.
    if (String(query).startsWith("CREATE VIEW")) throw new Error("disk full");
    return run.call(this, query, ...parameters);
  });
  await expect(initializeVaultDatabase(api, VAULT)).rejects.toMatchObject({
    message: "Failed to initialize vault database: disk full",
  });
  // The spy sits on the prototype that all connections share, so it must not stay on for later
  // tests.
  failing.mockRestore();
  expect(versionOf()).toBe(0);
  // An empty sqlite_master shows that the tables made before the failure were undone too, and not
  // only the version.
  expect(api.vault(VAULT).all("SELECT name FROM sqlite_master")).toEqual([]);
});

it("creates a new file where the old one vanished under an open connection", async () => {
  const { api, path } = newApi();
  await initializeVaultDatabase(api, VAULT);
  // The connection is still open and tied to the deleted file. As nothing is left at the path, the
  // next creation needs no overwrite, but it must close that connection first, or its tables would
  // go into a file that no path leads to.
  rmSync(path);
  vi.spyOn(console, "warn").mockImplementationOnce(() => {});
  await initializeVaultDatabase(api, VAULT);
  expect(existsSync(path)).toBe(true);
});

it("deletes a vault's database with the folder around it", async () => {
  const { api, path } = newApi();
  await initializeVaultDatabase(api, VAULT);
  // A second file beside the database shows that the folder goes with whatever else is in it.
  writeFileSync(join(dirname(path), `${VAULT}-semantic.db`), "");
  expect(await deleteVaultDatabase(api, VAULT)).toBe(true);
  expect(existsSync(dirname(path))).toBe(false);
  // With nothing left to delete the answer is false and not an error.
  expect(await deleteVaultDatabase(api, VAULT)).toBe(false);
});

it("stops at a connection that cannot be closed, unless forced", async () => {
  const { api, path } = newApi();
  await initializeVaultDatabase(api, VAULT);
  const closing = vi.spyOn(api.infra.connectionManager, "closeConnection");
  // Two refusals are queued, one for the plain attempt and one for the forced one, which has to go
  // on in spite of it.
  closing.mockRejectedValueOnce(new Error("busy")).mockRejectedValueOnce(new Error("busy"));
  await expect(deleteVaultDatabase(api, VAULT)).rejects.toMatchObject({
    code: "VAULT_DELETE_ERROR",
    message: "Failed to delete vault database: Failed to close vault database connection: busy",
  });
  // The refusal comes before anything is deleted, so a failed attempt leaves the vault usable.
  expect(existsSync(path)).toBe(true);
  expect(await deleteVaultDatabase(api, VAULT, true)).toBe(true);
  // The mocked refusals left the connection open, so the test closes it by itself.
  api.vaultRaw(VAULT).close();
});

it("lets owners do everything, agents read the vaults they were given, and others nothing", async () => {
  const { infra } = await tempActorsDatabase();
  const actors = new DatabaseAPI(appContext(), infra);
  for (const user of ["user-1", "user-2"]) addUser(actors, user);
  addVault(actors, "vault-1a", "user-1");
  addVault(actors, "vault-2b", "user-2");
  // Boils each check down to "allowed" or the code of its error, so that every rule below fits in
  // one line.
  const outcome = (context: ExecutionContext, vaultId: string, operation: DatabaseOperation) =>
    checkVaultAccess(new DatabaseAPI(context, infra), vaultId, operation).then(
      () => "allowed",
      (error) => error.code,
    );

  expect(await outcome(userContext(), "vault-1a", "delete")).toBe("allowed");
  // A context made for vault-2b does not help a user when the vault belongs to user-2.
  expect(await outcome(userContext("vault-2b"), "vault-2b", "read")).toBe("PERMISSION_DENIED");
  // A vault that was never added is reported as not found, which callers can tell from a denial.
  expect(await outcome(userContext(), "vault-3c", "read")).toBe("VAULT_NOT_FOUND");
  expect(await outcome(agentContext("trusted", "vault-1a"), "vault-1a", "read")).toBe("allowed");
  // The same agent may read this vault, so the denial is due to the operation alone.
  expect(await outcome(agentContext("trusted", "vault-1a"), "vault-1a", "write")).toBe("PERMISSION_DENIED");
  expect(await outcome(agentContext("trusted", "vault-1a"), "vault-2b", "read")).toBe("PERMISSION_DENIED");
  expect(await outcome(pluginContext(), "vault-1a", "read")).toBe("PERMISSION_DENIED");
  const stranger = new DatabaseAPI(userContext(), infra);
  // The error arrives unwrapped, without VAULT_INIT_ERROR, because access is checked before the
  // try block begins.
  await expect(initializeVaultDatabase(stranger, "vault-2b")).rejects.toThrow(PermissionDeniedError);
});

it("completes a full-text index that lacks a part, and fills it with the blocks that are there", async () => {
  const { api } = newApi();
  await initializeVaultDatabase(api, VAULT, { createFTS: false });
  const vault = api.vault(VAULT);
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  // Written while there is no index, so the search below can find it only if adding the index also
  // reads the blocks already there.
  addRow(vault, "block", { datastore, content: "A walk in Lisbon" });
  expect(await hasVaultFts(api, VAULT)).toBe(false);
  expect(await addVaultFts(api, VAULT)).toMatchObject({
    success: true,
    operation: "rebuild",
    blocksProcessed: 1,
  });
  // The lower-case query finds "Lisbon", as the index does not heed case.
  expect(vault.all("SELECT rowid FROM fts_block WHERE fts_block MATCH 'lisbon'")).toHaveLength(1);
  // Adding refuses a complete index, whereas rebuilding further down accepts one with parts
  // lacking.
  await expect(addVaultFts(api, VAULT)).rejects.toMatchObject({ code: "FTS_ALREADY_EXISTS" });

  // The index table itself stays. Losing triggers is enough for hasVaultFts to answer false, since
  // later changes to blocks would no longer all reach the index.
  vault.run("DROP TRIGGER block_au");
  vault.run("DROP TRIGGER block_entry_ai");
  addRow(vault, "block", { datastore, content: "A walk in Porto", is_entry: 1 });
  expect(await hasVaultFts(api, VAULT)).toBe(false);
  // Both blocks are counted, the one from Lisbon and the one from Porto that was added while the
  // triggers were gone.
  expect(await rebuildVaultFts(api, VAULT)).toMatchObject({ success: true, blocksProcessed: 2 });
  expect(await hasVaultFts(api, VAULT)).toBe(true);
  expectKnownEntries(vault);

  // Without its source table the rebuild cannot work, and it tells so in its result instead of
  // throwing.
  vault.run("DROP TABLE block");
  expect(await rebuildVaultFts(api, VAULT)).toMatchObject({ success: false, error: expect.any(String) });
});
