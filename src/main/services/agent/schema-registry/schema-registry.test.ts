import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { tempFolder } from "../../../database/testing/temp-infrastructure.ts";
import { SchemaRegistry } from "./schema-registry.ts";

const column = { name: "email", type: "TEXT", purpose: "address", sensitive: true };
const USERS = {
  name: "User",
  tableName: "Users",
  purpose: "people",
  category: "core",
  sensitivity: 3,
  columns: [column, { ...column, name: "theme", sensitive: false }],
  commonOperations: ["find one", "count them"],
  examples: [
    ...Array.from({ length: 9 }, (_, index) => ({ query: `SELECT ${index}`, description: "A session" })),
    { query: "SELECT * FROM sessions", description: "Everything", tags: ["all"] },
  ],
};
const SESSIONS = { ...USERS, name: "Session", tableName: "sessions", sensitivity: 1, examples: [] };
const SCHEMA = {
  entities: { users: USERS, sessions: { ...SESSIONS, commonOperations: undefined } },
  relationships: [{ from: "sessions", to: "Users", joinPath: "sessions.user = Users.id" }],
};

const logged = vi.spyOn(console, "error").mockImplementation(() => {});
beforeEach(() => void logged.mockClear());

async function openRegistry(content = JSON.stringify(SCHEMA)) {
  const schemaPath = join(tempFolder(), "schema.json");
  writeFileSync(schemaPath, content);
  const registry = new SchemaRegistry({ schemaPath });
  await registry.initialize();
  return registry;
}

it("tells of a query's tables, how they join and how others asked", async () => {
  const registry = await openRegistry();
  const context = registry.buildContext("SELECT count(*) FROM Users JOIN sessions ORDER BY latest")!;
  expect(context).toMatchObject({
    entities: { Users: { name: "User", commonQueries: ["find one", "count them"] }, sessions: {} },
    relationships: { sessions: { relatedTables: ["Users"], relationships: SCHEMA.relationships } },
    sensitivity: 3,
  });
  expect(context.hints).toEqual([
    "User: find one, count them",
    "Join sessions with Users: sessions.user = Users.id",
    "Use datetime('now', '-X days') for relative time queries",
    "Remember to GROUP BY when using aggregate functions",
    "Ensure join conditions match the relationship definitions",
    "User data often requires joining with blocks or sessions tables",
  ]);
  expect(context.examples?.map(({ description }) => description)).toEqual(["Everything"]);
  const bySession = registry.buildContext("FROM sessions, session")!;
  expect(bySession.examples).toHaveLength(5);
  expect(bySession.examples?.[0]?.description).toBe("Everything");
  expect(registry.buildContext("how many notes")).toEqual({
    entities: {},
    relationships: {},
    sensitivity: 0,
    hints: [],
  });
});

it("names what is sensitive", async () => {
  const registry = await openRegistry();
  expect(registry.validateSensitivity(["Users", "sessions", "users"])).toEqual({
    level: 3,
    sensitiveFields: ["Users.email", "sessions.email"],
    warnings: ["Table 'Users' contains RESTRICTED data"],
  });
});

it("adds the tables and a few patterns to a tool, once", async () => {
  const registry = await openRegistry();
  const context = registry.buildFullContext();
  expect(Object.keys(context.entities)).toEqual(["Users", "sessions"]);
  const description = registry.enhanceDescription("Runs SQL.", context);
  expect(description).toBe(
    "Runs SQL.\n\nAvailable tables:\n- Users: people\n- sessions: people\n\nCommon patterns:\n- Everything: SELECT * FROM sessions",
  );
  expect(registry.enhanceDescription(description, context)).toBe(description);
  const parameters = registry.enhanceParameters(
    { properties: { sql: { description: "The query." } } },
    context,
  );
  expect(parameters.properties.sql.description).toBe("The query. Tables: Users, sessions");
});

it.each(["{", '{"entities":{}}'])("answers nothing when its file holds %s", async (content) => {
  const registry = await openRegistry(content);
  expect(logged).toHaveBeenCalledWith("[SchemaRegistry] Initialization failed:", expect.any(Error));
  expect(registry.isInitialized()).toBe(false);
  expect(registry.buildContext("FROM users")).toBeUndefined();
  expect(registry.validateSensitivity(["Users"])).toEqual({ level: 0, sensitiveFields: [], warnings: [] });
  expect(() => registry.buildFullContext()).toThrow("Schema not loaded");
});
