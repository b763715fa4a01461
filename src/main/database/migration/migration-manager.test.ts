/*
 * Exercises the migration manager on a real SQLite file with small invented steps, so that nothing
 * depends on the application's own schemas. The cases cover which sets are accepted, which steps
 * run, what a failed step leaves behind, how foreign keys behave during a table replacement and
 * what is reported for a locked file.
 */
import Database from "better-sqlite3";
import { describe, expect, it } from "vitest";
import type { DatabaseInfrastructure } from "../database-infrastructure.ts";
import { tempInfrastructure } from "../testing/temp-infrastructure.ts";
import type { SchemaMigration } from "./schema-migration.ts";

const DATABASE = "notes.db";

/**
 * Builds a transactional step that runs the given statements in order; without statements it
 * merely raises the version.
 */
function step(version: number, ...statements: string[]): SchemaMigration {
  return {
    version,
    name: `step_${version}`,
    isTransactional: true,
    // The block of void calls makes the step return undefined, so the manager goes on without
    // waiting.
    up: (connection) => statements.forEach((sql) => void connection.run(sql)),
  };
}

/**
 * Registers anew on each call, which replaces the previous set. Tests use this to offer a repaired
 * step on the second run.
 */
function migrate({ migrationManager }: DatabaseInfrastructure, ...migrations: SchemaMigration[]) {
  migrationManager.registerMigrations("notes", migrations);
  return migrationManager.migrate(DATABASE, "notes");
}

describe("a migration set", () => {
  it.each([
    { versions: [1, 2, 2], problem: "Duplicate version 2 in notes migrations" },
    { versions: [2, 3], problem: "notes migrations must start at version 1, got 2" },
    { versions: [1, 3], problem: "Version gap in notes migrations: expected 2, got 3" },
  ])("with the versions $versions is refused", ({ versions, problem }) => {
    const { migrationManager } = tempInfrastructure();
    // A valid set goes in first, so that the last expectation can show that a refused set leaves
    // it in place.
    migrationManager.registerMigrations("notes", [step(1)]);
    const register = () =>
      migrationManager.registerMigrations(
        "notes",
        versions.map((v) => step(v)),
      );
    expect(register).toThrow(`[MigrationManager] ${problem}`);
    expect(migrationManager.getLatestVersion("notes")).toBe(1);
  });
});

describe("migrating", () => {
  it("applies what is missing, in order, and leaves a newer file alone", async () => {
    const infrastructure = tempInfrastructure();
    const steps = [
      step(3, "ALTER TABLE note ADD COLUMN tags TEXT"),
      step(1, "CREATE TABLE note (id INTEGER PRIMARY KEY)"),
      step(2, "ALTER TABLE note ADD COLUMN text TEXT"),
    ];
    // Nothing is registered yet, so the latest version is 0 and nothing can be pending.
    expect(await infrastructure.migrationManager.hasPendingMigrations(DATABASE, "notes")).toBe(false);
    const result = await migrate(infrastructure, ...steps);
    expect(result).toEqual({
      database: DATABASE,
      schemaType: "notes",
      previousVersion: 0,
      currentVersion: 3,
      migrationsApplied: [1, 2, 3],
      success: true,
    });

    // Version 5 is beyond the last step, 3, as if a newer program had written the file; no step
    // may run and the 5 must stay.
    await infrastructure.migrationManager.setSchemaVersion(DATABASE, 5);
    expect(await migrate(infrastructure, ...steps)).toMatchObject({
      previousVersion: 5,
      currentVersion: 5,
      migrationsApplied: [],
      success: true,
    });
  });

  it("undoes a failed transactional step and goes on from there the next time", async () => {
    const infrastructure = tempInfrastructure();
    const first = step(1, "CREATE TABLE note (id INTEGER PRIMARY KEY)");
    const failing: SchemaMigration = {
      ...step(2),
      // Drops the table before failing, so that the rollback has something to restore.
      async up(connection) {
        connection.run("DROP TABLE note");
        throw new Error("out of luck");
      },
    };

    expect(await migrate(infrastructure, first, failing)).toMatchObject({
      currentVersion: 1,
      migrationsApplied: [1],
      success: false,
      error: "out of luck",
    });

    // This insert succeeds only if the table dropped by the failed attempt is back. Step 1 is not
    // repeated, because the file already stands at version 1.
    const second = step(2, "INSERT INTO note VALUES (7)");
    expect(await migrate(infrastructure, first, second)).toMatchObject({ migrationsApplied: [2] });
  });

  it("keeps the rows that refer to a table while that table is replaced", async () => {
    const infrastructure = tempInfrastructure();
    const connection = infrastructure.connectionManager.getConnection(DATABASE);
    const create = step(
      1,
      "CREATE TABLE folder (id INTEGER PRIMARY KEY)",
      "CREATE TABLE note (folder INTEGER REFERENCES folder(id) ON DELETE CASCADE)",
      "INSERT INTO folder VALUES (1)",
      "INSERT INTO note VALUES (1)",
    );
    // The usual SQLite way to change a table: copy, drop, rename. With foreign keys enforced, the
    // drop would delete the note through its cascade.
    const replace = step(
      2,
      "CREATE TABLE folder_new (id INTEGER PRIMARY KEY, name TEXT)",
      "INSERT INTO folder_new (id) SELECT id FROM folder",
      "DROP TABLE folder",
      "ALTER TABLE folder_new RENAME TO folder",
    );

    expect(await migrate(infrastructure, create, replace)).toMatchObject({ success: true });

    expect(connection.all("SELECT * FROM note")).toEqual([{ folder: 1 }]);
    // The cascade has to work again now, which shows that enforcement was switched back on after
    // the migration.
    connection.run("DELETE FROM folder");
    expect(connection.all("SELECT * FROM note")).toEqual([]);
  });

  it("names the file that another program holds", async () => {
    const infrastructure = tempInfrastructure();
    const raw = infrastructure.connectionManager.getRawConnection(DATABASE);
    // Shortens SQLite's wait for a lock to 10 milliseconds, so that the test fails over quickly.
    raw.pragma("busy_timeout = 10");
    const path = infrastructure.connectionManager.getDatabasePath(DATABASE);
    const other = new Database(path);
    // Takes the write lock at once and holds it without writing anything.
    other.exec("BEGIN IMMEDIATE");

    const result = await migrate(infrastructure, step(1, "CREATE TABLE note (id INTEGER)"));

    // Closed before the expectations, so that a failing one cannot leave the lock behind.
    other.close();
    expect(result).toMatchObject({ success: false, currentVersion: 0 });
    expect(result.error).toContain(`${path}: another program is using the file`);
  });
});
