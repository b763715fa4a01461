/*
 * Checks the SQLite persistence against temporary databases, mostly through user contexts that are
 * flushed into it. The tests cover the single row per actor, the handling of damaged state, and
 * the life of the prepared statements when the connection is replaced, released or not yet open.
 */
import { expect, it, vi } from "vitest";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { DatabaseAPI } from "../database-api.ts";
import { tempActorsDatabase } from "../testing/temp-actors-database.ts";
import { tempInfrastructure } from "../testing/temp-infrastructure.ts";
import { ContextPersistenceSQLite } from "./context-persistence-sqlite.ts";
import { createUserExecutionContext } from "./permission-templates.ts";

function userContext(api: DatabaseAPI, persistence: ContextPersistenceSQLite, userId: string) {
  return createUserExecutionContext(persistence, new CentralEventBus(), {
    userId,
    vaults: api.context.vaults,
  });
}

it("keeps one row for each actor: the context saved last", async () => {
  const api = await tempActorsDatabase();
  const persistence = new ContextPersistenceSQLite(api.infra.connectionManager);
  // Only Date is faked, so real timers keep working while the saved timestamps are under control.
  vi.useFakeTimers({ now: 1000, toFake: ["Date"] });
  const [first, second, other] = ["user-1", "user-1", "user-2"].map((id) =>
    userContext(api, persistence, id),
  );
  await first!.flush();
  vi.setSystemTime(2000);
  // The second context has a new id but the same owner. Its update matches no row, so the insert
  // runs into the owner conflict and takes over the row: the id changes and created_at stays 1000.
  await second!.flush();
  vi.setSystemTime(3000);
  // This time the id matches and the plain update moves updated_at to 3000.
  await second!.flush();
  await other!.flush();
  vi.useRealTimers();

  expect(persistence.loadExecutionContext(first!.id)).toBeUndefined();
  expect(persistence.loadExecutionContext(second!.id)).toEqual(second!.getSnapshot());
  expect(persistence.getContextsByOwner("user", "user-1")).toEqual([second!.id]);
  // Both rows were updated at 3000, so the higher rowid decides and the row of user-2, inserted
  // later, comes first.
  expect(persistence.getContextsByType("user")).toEqual([other!.id, second!.id]);
  expect(
    api
      .get("actors.db")
      .get("SELECT created_at, updated_at FROM execution_contexts WHERE owner_id = 'user-1'"),
  ).toEqual({ created_at: 1000, updated_at: 3000 });
  expect(persistence.getStats()).toMatchObject({ contextCount: 2, credentialCount: 0 });

  expect(persistence.deleteContext(other!.id)).toBe(true);
  expect(persistence.deleteContext(other!.id)).toBe(false);
  persistence.clearAll();
  expect(persistence.getStats()).toEqual({ contextCount: 0, totalSize: 0, credentialCount: 0 });
});

it("treats a damaged row as absent and says so", async () => {
  const api = await tempActorsDatabase();
  const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  // The persistence asks for its logger once, while it is constructed, so the mock has to be in
  // place before that.
  vi.spyOn(OTelLoggerFactory, "getLogger").mockReturnValueOnce(logger as never);
  const persistence = new ContextPersistenceSQLite(api.infra.connectionManager);
  const context = userContext(api, persistence, "user-1");
  await context.flush();
  // The first text is cut off and makes JSON.parse throw. The second is valid JSON that fails the
  // schema. They take different paths through the loader and so log different messages.
  const damage = {
    '{"id":': "Failed to load context from database",
    '{"id":"x"}': "Invalid context data in database",
  };
  for (const [text, complaint] of Object.entries(damage)) {
    api.get("actors.db").run("UPDATE execution_contexts SET state_json = ?", text);
    expect(persistence.loadExecutionContext(context.id)).toBeUndefined();
    expect(logger.error).toHaveBeenLastCalledWith(complaint, expect.anything());
  }
});

it("goes on when the connection was opened anew, and ends with its release", async () => {
  const api = await tempActorsDatabase();
  const { connectionManager } = api.infra;
  const persistence = new ContextPersistenceSQLite(connectionManager);
  const context = userContext(api, persistence, "user-1");
  // After the refresh the connection counts as absent until someone asks the manager for it again.
  connectionManager.refreshConnection("actors.db");
  expect(() => persistence.hasContext(context.id)).toThrow("Database connection 'actors.db' not available");
  connectionManager.getConnection("actors.db");
  await context.flush();
  expect(persistence.hasContext(context.id)).toBe(true);
  // Release is final for this instance: saving fails even though the connection is still open.
  persistence.releaseStatements();
  await expect(context.flush()).rejects.toThrow("released");
});

it("cannot be made before the database is open", () => {
  expect(() => new ContextPersistenceSQLite(tempInfrastructure().connectionManager)).toThrow(
    "Database connection 'actors.db' not available. Ensure the connection is opened before use.",
  );
});
