/*
 * Runs the creation of the actors database against a temporary folder and checks the resulting
 * file as well as the returned summary. The first test works on one file throughout, so its steps
 * build on each other: create, fill, be refused, overwrite. The second swaps the app context for a
 * user context and expects that no file appears.
 */
import { existsSync } from "node:fs";
import { expect, it } from "vitest";
import { DatabaseAPI } from "./database-api.ts";
import { PermissionDeniedError } from "./database-errors.ts";
import { initializeActorsDatabase } from "./initialize-actors-database.ts";
import { tempInfrastructure } from "./testing/temp-infrastructure.ts";
import { appContext, userContext } from "./testing/test-contexts.ts";

/**
 * With active fixed at 1, a second insert under another id can collide only through a unique index
 * on that column.
 */
const INSERT_USER = "INSERT INTO users (id, email, created_at, updated_at, active) VALUES (?, 'a', 1, 1, 1)";

it("creates the newest schema and never replaces a file unasked", async () => {
  const infrastructure = tempInfrastructure();
  const api = new DatabaseAPI(appContext(), infrastructure);
  const path = infrastructure.connectionManager.getDatabasePath("actors.db");

  expect(await initializeActorsDatabase(api, { createSystemPrompts: false })).toEqual({
    database: "actors.db",
    migrationsRun: true,
    systemPromptsCreated: false,
    tablesCreated: 12,
  });
  // An empty list shows that creation stamped the file with the latest version, so no migration
  // runs over the finished tables.
  expect(await infrastructure.migrationManager.migrate("actors.db", "actors")).toMatchObject({
    migrationsApplied: [],
    success: true,
  });
  api.get("actors.db").run(INSERT_USER, "ann");
  expect(() => api.get("actors.db").run(INSERT_USER, "bob")).toThrow(
    "UNIQUE constraint failed: users.active",
  );

  await expect(initializeActorsDatabase(api)).rejects.toMatchObject({
    code: "ACTORS_INIT_ERROR",
    message:
      "Failed to initialize actors database: " +
      `Actors database already exists: ${path}. Use overwrite: true to recreate.`,
  });
  expect(api.get("actors.db").all("SELECT id FROM users")).toEqual([{ id: "ann" }]);

  await initializeActorsDatabase(api, { overwrite: true });
  expect(api.get("actors.db").all("SELECT id FROM users")).toEqual([]);
});

it("is the application's business alone", async () => {
  const infrastructure = tempInfrastructure();
  const api = new DatabaseAPI(userContext(), infrastructure);
  await expect(initializeActorsDatabase(api)).rejects.toThrow(PermissionDeniedError);
  // The refusal has to come before the connection is opened, since opening would already leave a
  // file behind.
  expect(existsSync(infrastructure.connectionManager.getDatabasePath("actors.db"))).toBe(false);
});
