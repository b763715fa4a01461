import { beforeEach, describe, expect, it, vi } from "vitest";
import type { QueryConnection } from "../../connection/query-connection.ts";
import { DatabaseAPI } from "../../database-api.ts";
import type { DatabaseInfrastructure } from "../../database-infrastructure.ts";
import { initializeActorsDatabase } from "../../initialize-actors-database.ts";
import { schemaSnapshot } from "../../testing/schema-snapshot.ts";
import { tempInfrastructure } from "../../testing/temp-infrastructure.ts";
import { appContext } from "../../testing/test-contexts.ts";
import { actorsMigrations } from "./actors-migrations.ts";

const LATEST = actorsMigrations.length;

beforeEach(() => {
  for (const method of ["info", "warn"] as const) vi.spyOn(console, method).mockImplementation(() => {});
});

async function databaseAtVersion(version: number): Promise<DatabaseInfrastructure> {
  const infrastructure = tempInfrastructure();
  const { migrationManager } = infrastructure;
  migrationManager.registerMigrations("early", actorsMigrations.slice(0, version));
  expect(await migrationManager.migrate("actors.db", "early")).toMatchObject({ success: true });
  return infrastructure;
}

async function migrateToLatest({ migrationManager }: DatabaseInfrastructure): Promise<void> {
  const result = await migrationManager.migrate("actors.db", "actors");
  expect(result).toMatchObject({ success: true, currentVersion: LATEST });
}

function addUsers(connection: QueryConnection): void {
  const sql = "INSERT INTO users (id, email, created_at, updated_at, active) VALUES (?, ?, 1, 1, ?)";
  connection.run(sql, "ann", "ann@localhost", 1);
  connection.run(sql, "bob", "bob@localhost", 0);
}

function addVault(connection: QueryConnection, id: string, owner: string, createdAt: number): void {
  const sql =
    "INSERT INTO vaults (id, name, path, owner_id, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?)";
  connection.run(sql, id, `Vault ${id}`, `/vaults/${id}`, owner, createdAt, createdAt);
}

describe("the actors database", () => {
  it.each(Array.from({ length: LATEST }, (_, version) => version))(
    "has the same tables when it is new and when it comes from version %i",
    async (version) => {
      const fresh = tempInfrastructure();
      await initializeActorsDatabase(new DatabaseAPI(appContext(), fresh));
      const old = await databaseAtVersion(version);
      await migrateToLatest(old);
      const [expected, actual] = [fresh, old].map(({ connectionManager }) =>
        schemaSnapshot(connectionManager.getRawConnection("actors.db")),
      );
      expect(Object.keys(expected!.tables)).toHaveLength(11);
      expect(actual).toEqual(expected);
    },
  );

  it("keeps vaults and agents and makes each owner's oldest vault the active one", async () => {
    const infrastructure = await databaseAtVersion(3);
    const connection = infrastructure.connectionManager.getConnection("actors.db");
    addUsers(connection);
    addVault(connection, "a1", "ann", 10);
    addVault(connection, "a2", "ann", 20);
    addVault(connection, "b1", "bob", 15);
    connection.run(`
      INSERT INTO agents (id, name, model, instructions, owner_id, created_at, updated_at)
      VALUES ('helper', 'Helper', 'a:model', 'Be kind', 'ann', 1, 1)`);

    await migrateToLatest(infrastructure);

    expect(connection.all("SELECT id, path, owner_id, active FROM vaults ORDER BY id")).toEqual([
      { id: "a1", path: "/vaults/a1", owner_id: "ann", active: 1 },
      { id: "a2", path: "/vaults/a2", owner_id: "ann", active: 0 },
      { id: "b1", path: "/vaults/b1", owner_id: "bob", active: 1 },
    ]);
    expect(connection.all("SELECT id, model, instructions, owner_id FROM agents")).toEqual([
      { id: "helper", model: "a:model", instructions: "Be kind", owner_id: "ann" },
    ]);
  });

  it("gives tasks and plugins without an owner to the active user", async () => {
    const infrastructure = await databaseAtVersion(2);
    const connection = infrastructure.connectionManager.getConnection("actors.db");
    addUsers(connection);
    connection.run("INSERT INTO plugins (id, name) VALUES ('mail', 'Mail')");

    await migrateToLatest(infrastructure);

    expect(connection.all("SELECT id, owner_id FROM plugins")).toEqual([{ id: "mail", owner_id: "ann" }]);
  });

  it.each([
    { version: 3, table: "vaults" },
    { version: 10, table: "agents" },
  ])(
    "finds the rows of $table again when an older run lost the table half-way",
    async ({ version, table }) => {
      const infrastructure = await databaseAtVersion(version);
      const connection = infrastructure.connectionManager.getConnection("actors.db");
      addUsers(connection);
      if (table === "vaults") addVault(connection, "a1", "ann", 10);
      else {
        connection.run(`
        INSERT INTO agents (id, name, model, created_at, updated_at) VALUES ('a1', 'Helper', 'a:model', 1, 1)`);
      }
      // What that run did before it was stopped.
      let last = "";
      const run = vi.spyOn(connection, "run").mockImplementation((sql, ...values) => {
        last = String(sql);
        if (last.includes("RENAME TO")) throw new Error("stopped");
        return connection.raw.prepare(last).run(...values);
      });
      expect(() => actorsMigrations[version]!.up(connection)).toThrow("stopped");
      run.mockRestore();
      expect(connection.all("SELECT name FROM sqlite_master WHERE name = ?", table)).toEqual([]);

      await migrateToLatest(infrastructure);

      expect(connection.all(`SELECT id FROM ${table}`)).toEqual([{ id: "a1" }]);
    },
  );

  it("runs each step again without changing anything", async () => {
    const infrastructure = await databaseAtVersion(LATEST);
    const connection = infrastructure.connectionManager.getConnection("actors.db");
    addUsers(connection);
    addVault(connection, "a1", "ann", 10);
    const before = schemaSnapshot(connection.raw);

    await infrastructure.migrationManager.setSchemaVersion("actors.db", 0);
    await migrateToLatest(infrastructure);

    expect(schemaSnapshot(connection.raw)).toEqual(before);
    expect(connection.all("SELECT id, active FROM vaults")).toEqual([{ id: "a1", active: 0 }]);
  });
});
