/*
 * Checks when a runtime changes from the in-memory store to the SQLite one. A single test
 * initializes the same runtime four times: before the migration, with a migration error, without
 * one, and once more. The order matters, since each step builds on the state that the one before
 * has left.
 */
import { expect, it, onTestFinished } from "vitest";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { ActionWorkRuntime } from "./action-work-runtime.ts";
import { InMemoryActionWorkStore } from "./in-memory-action-work-store.ts";
import { initializeActionWorkStore } from "./initialize-action-work-store.ts";
import { SqliteActionWorkStore } from "./sqlite-action-work-store.ts";

// The first two runs log warnings as expected; this level keeps them out of the output.
OTelLoggerFactory.setLogLevel("error");
const DATABASE = "agent-receipts.db";

it("keeps jobs in the database as soon as that can hold them", async () => {
  const infrastructure = tempInfrastructure();
  const runtime = new ActionWorkRuntime();
  const container = DIContainer.getInstance();
  // The container is shared through getInstance, so its bindings would otherwise reach beyond this
  // test.
  onTestFinished(() => container.reset());
  container.bind(ServiceTokens.DatabaseInfra, infrastructure, { type: "singleton" });
  container.bind(ServiceTokens.ActionWorkRuntime, runtime, { type: "singleton" });
  const connect = () => infrastructure.connectionManager.getConnection(DATABASE);
  const logger = OTelLoggerFactory.getLogger("test");
  const initialize = (migrationError?: Error) =>
    initializeActionWorkStore(container, logger, { connect }, DATABASE, migrationError);

  await initialize();
  expect(runtime.store).toBeInstanceOf(InMemoryActionWorkStore);
  await infrastructure.migrationManager.migrate(DATABASE, "agent-receipts");
  // The schema is new enough by now, so the error alone must keep the jobs in memory.
  await initialize(new Error("The database is locked"));
  expect(runtime.store).toBeInstanceOf(InMemoryActionWorkStore);
  await initialize();
  const { store } = runtime;
  expect(store).toBeInstanceOf(SqliteActionWorkStore);
  await initialize();
  // Compares identity: a second SQLite store would fail here.
  expect(runtime.store).toBe(store);
});
