/*
 * Tests DatabaseAPI and resolveVaultDb against temporary databases, with contexts of differing
 * rights. The cases cover refusal, the spellings of a vault's id, used-up limits and the lists of
 * reachable databases and tables.
 */
import { expect, it } from "vitest";
import { DatabaseAPI } from "./database-api.ts";
import { QuotaExceededError } from "./database-errors.ts";
import { resolveVaultDb } from "./resolve-vault-db.ts";
import { tempInfrastructure } from "./testing/temp-infrastructure.ts";
import { agentContext, appContext, pluginContext, userContext } from "./testing/test-contexts.ts";
import { toVaultId, vaultDatabaseName } from "./vault-names.ts";

it("refuses a database before it is opened", () => {
  const infrastructure = tempInfrastructure({}, "vault-42");
  // Wrapped in functions because the calls throw. They go through different entries, among them
  // the raw connections, to show that no such way in skips the check.
  const refusals = [
    () => new DatabaseAPI(userContext("vault-42"), infrastructure).get("actors.db"),
    () => new DatabaseAPI(userContext(), infrastructure).vault("42"),
    () => resolveVaultDb("42", userContext(), infrastructure),
    () => new DatabaseAPI(agentContext("sandboxed", "vault-42"), infrastructure).vaultRaw("42"),
    () => new DatabaseAPI(pluginContext(), infrastructure).vaultSemanticRaw("42"),
  ];
  for (const refusal of refusals) expect(refusal).toThrow(/^Access denied to database: /);
  // No connection at all proves that the rights are checked before a file is opened, not
  // afterwards.
  expect(infrastructure.connectionManager.getStats().totalConnections).toBe(0);
});

it("reaches a vault by its id with or without the prefix", () => {
  const infrastructure = tempInfrastructure({}, "vault-42");
  const api = new DatabaseAPI(userContext("vault-42"), infrastructure);
  // toBe compares identity: both spellings must lead to the same connection, not to two on one
  // file.
  expect(api.vault("42")).toBe(api.vault("vault-42"));
  expect(api.vaultRaw("42")).toBe(api.vault("42").raw);
  expect(resolveVaultDb("vault-42", api.context, infrastructure)).toBe(api.vaultRaw("42"));
  // Refreshing hands out no data, and it works here for a plugin too. Afterwards the manager no
  // longer holds the connection, so the next request opens a new one.
  expect(new DatabaseAPI(pluginContext(), infrastructure).refreshVault("42")).toBe(true);
  expect(infrastructure.connectionManager.hasConnection("vault-42.db")).toBe(false);
});

it("gives no further connection to whoever used up a limit", () => {
  const infrastructure = tempInfrastructure({ defaultQuotaLimits: { maxReadsPerMinute: 1 } });
  const api = new DatabaseAPI(userContext(), infrastructure);
  // Passes, because fetching a connection does not itself count as a read. The tracked query below
  // uses up the limit of 1, and the next request is refused although the connection is already
  // open.
  api.get("settings.db");
  api.trackQuery("settings.db", "read");
  expect(() => api.get("settings.db")).toThrow(QuotaExceededError);
});

it("lists what its actor can reach", () => {
  const infrastructure = tempInfrastructure();
  // Three databases belong to a vault, listed vault by vault: a1 with its three, then b2.
  const ofVaults = ["a1", "b2"].flatMap((id) =>
    ["", "-vector", "-semantic"].map((kind) => `vault-${id}${kind}.db`),
  );
  const user = new DatabaseAPI(userContext("vault-a1", "b2"), infrastructure);
  expect(user.getAvailableDatabases()).toEqual(["user.db", "settings.db", "secrets.db", ...ofVaults]);
  // The five are the shared databases.
  expect(new DatabaseAPI(appContext(), infrastructure).getAvailableDatabases()).toHaveLength(5);

  // Only a1 gets a schema. That leaves b2 to show that a database without one causes an error,
  // while a plugin without rights to a1 merely gets an empty list.
  infrastructure.schemaManager.registerSchema("vault-a1.db", { block: { name: "block", columns: {} } });
  expect(user.getAvailableTables("vault-a1.db")).toEqual(["block"]);
  expect(new DatabaseAPI(pluginContext(), infrastructure).getAvailableTables("vault-a1.db")).toEqual([]);
  expect(() => user.getAvailableTables("vault-b2.db")).toThrow("vault-b2.db");
});

it.each(["1a", "vault-1a", "vault-1a.db", "vault-1a-semantic.db"])(
  "takes %s for the vault vault-1a",
  (name) => {
    expect(toVaultId(name)).toBe("vault-1a");
    // Naming an id that already has its prefix must not add a second one.
    expect(vaultDatabaseName(toVaultId(name))).toBe("vault-1a");
  },
);
