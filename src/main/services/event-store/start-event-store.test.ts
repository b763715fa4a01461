/*
 * Runs the event store against real database files, from the bus to the rows on disk. The first
 * test follows an import through recording, the answers to the window and an orderly stop. The
 * others take the orderly end away: one kills a process in the middle of its writing, the other
 * destroys the file under an open connection. Both then compare the stored rows with what was
 * published, in number and order.
 */
import { spawn } from "node:child_process";
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { expect, it, vi } from "vitest";
import { DataGridEventType } from "../../../../shared/channels/data-grid.ts";
import { DatabaseEventType } from "../../../../shared/channels/database.ts";
import { EventStoreIpcChannel } from "../../../../shared/channels/event-store.ts";
import { ImportRunEventType } from "../../../../shared/channels/import.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { initializeDatabaseInfrastructure } from "../../database/initialize-database-infrastructure.ts";
import { tempFolder, tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import { RedactorRegistry } from "../action-registry/redactor-registry.ts";
import { EventStoreSubsystem } from "./event-store-subsystem.ts";
import { EVENT_STORE_DATABASE, startEventStore } from "./start-event-store.ts";

it("keeps the history of imports, answers the window's questions about it and leaves a single file", async () => {
  vi.stubEnv("TEST_HARNESS", "true");
  const container = DIContainer.getInstance();
  const infrastructure = tempInfrastructure();
  const { connectionManager } = infrastructure;
  const bus = new CentralEventBus();
  // The tests of this file use the same container, so each puts its own database, bus and
  // redactors in place before it starts the store.
  container.rebind(ServiceTokens.DatabaseInfra, infrastructure, { type: "singleton" });
  container.rebind(ServiceTokens.CentralEventBus, bus, { type: "singleton" });
  container.rebind(ServiceTokens.RedactorRegistry, new RedactorRegistry(), { type: "singleton" });
  const recorder = await startEventStore(container);
  const invalidated = vi.fn();
  bus.subscribe(DataGridEventType.CACHE_INVALIDATE, invalidated);

  const data = { importId: "i1", datastoreName: "Letters" };
  for (const type of [ImportRunEventType.IMPORT_STARTED, ImportRunEventType.IMPORT_COMPLETED]) {
    bus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", data }));
  }
  // Nothing is awaited after publishing: the start and the end of an operation are written at
  // once, and each write has already told the window's views to refresh.
  expect(invalidated).toHaveBeenCalledTimes(2);

  // The subsystem gets a function rather than a connection, and so can ask for the current one.
  const subsystem = new EventStoreSubsystem(bus, () =>
    connectionManager.getRawConnection(EVENT_STORE_DATABASE),
  );
  await subsystem.initialize();
  const ask = (channel: string, request: unknown) => subsystem.handleIpcRequest(channel, request);
  const { EVENTSTORE_GET_OPERATION, EVENTSTORE_QUERY_EVENTS, EVENTSTORE_GET_EVENTS_BY_CORRELATION } =
    EventStoreIpcChannel;
  await expect(ask(EVENTSTORE_GET_OPERATION, { correlationId: "i1" })).resolves.toMatchObject({
    data: { operation: { type: "import", status: "completed", summary: "Letters" } },
  });
  // Both events are found under "i1", the importId of their data, which serves as their
  // correlation.
  const events = [{ type: "import.started" }, { type: "import.completed", data }];
  await expect(ask(EVENTSTORE_GET_EVENTS_BY_CORRELATION, { correlationId: "i1" })).resolves.toMatchObject({
    data: { events },
  });
  // With a limit of 1 the older event comes first, while totalCount still tells of both, hence
  // hasMore.
  await expect(ask(EVENTSTORE_QUERY_EVENTS, { limit: 1 })).resolves.toMatchObject({
    data: { events: events.slice(0, 1), totalCount: 2, hasMore: true },
  });

  // Stopping twice must do no harm.
  await recorder?.stop();
  await recorder?.stop();
  await connectionManager.closeAllConnections();
  // Once the connections are closed, SQLite's -wal and -shm files must be gone too.
  expect(readdirSync(connectionManager.getDatabasePath("."))).toEqual([EVENT_STORE_DATABASE]);
});

it("has lost nothing but the last moment when the application is killed", { timeout: 30_000 }, async () => {
  const folder = tempFolder();
  // A process of its own is needed, since the kill would otherwise take the test along.
  const child = spawn(process.execPath, [join(import.meta.dirname, "testing/doomed-process.ts"), folder], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  let lastNamed = 0;
  // The loop goes on after the kill until the output ends, so lastNamed may still rise beyond 501
  // by lines that were already in the pipe.
  for await (const line of createInterface(child.stdout)) {
    if (/^\d+$/.test(line)) lastNamed = Number(line);
    // SIGKILL can't be caught, so the child has no chance to write what it still holds.
    if (lastNamed > 500) child.kill("SIGKILL");
  }
  const { connectionManager } = initializeDatabaseInfrastructure({
    appDataPath: folder,
    vaultsBasePath: folder,
  });
  const stored = connectionManager
    .getConnection(EVENT_STORE_DATABASE)
    .all<{ n: number }>("SELECT json_extract(data, '$.n') AS n FROM events ORDER BY seq");
  await connectionManager.closeAllConnections();
  // More may be stored than was named, because an event can reach the file before its number is
  // read here. Fewer would be a loss.
  expect(stored.length).toBeGreaterThanOrEqual(lastNamed);
  // The numbers must run 1, 2, 3 and so on without a gap, a repetition or a change of order.
  expect(stored.map(({ n }) => n)).toEqual(stored.map((_, index) => index + 1));
});

it("goes on in a new file when the old one is found damaged, and loses nothing of what comes meanwhile", async () => {
  const infrastructure = tempInfrastructure();
  const { connectionManager } = infrastructure;
  const container = DIContainer.getInstance();
  const bus = new CentralEventBus();
  const told = vi.fn();
  bus.subscribe(DatabaseEventType.REPLACED, told);
  container.rebind(ServiceTokens.DatabaseInfra, infrastructure, { type: "singleton" });
  container.rebind(ServiceTokens.CentralEventBus, bus, { type: "singleton" });
  container.rebind(ServiceTokens.RedactorRegistry, new RedactorRegistry(), { type: "singleton" });
  const recorder = await startEventStore(container);
  const old = connectionManager.getRawConnection(EVENT_STORE_DATABASE);
  // Moves the write-ahead log into the main file and empties it, so that no intact pages remain
  // there to read from.
  old.pragma("wal_checkpoint(TRUNCATE)");
  // Frees cached pages, which would otherwise hide the damage from the open connection.
  old.pragma("shrink_memory");
  // Overwrites the file in place, header included, while the connection still has it open.
  writeFileSync(old.name, Buffer.alloc(200_000, "x"));

  const importIds = Array.from({ length: 30 }, (_, index) => `import-${index}`);
  for (const importId of importIds) {
    const type = ImportRunEventType.IMPORT_STARTED;
    bus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", data: { importId } }));
    // Gives the event loop a turn after each event, so that the damage can be found and the file
    // replaced while further events arrive.
    await new Promise(setImmediate);
  }
  // Asks for the connection anew at each call, since the one fetched before the damage belongs to
  // the old file.
  const stored = () =>
    connectionManager
      .getConnection(EVENT_STORE_DATABASE)
      .all<{ correlation: string }>("SELECT correlation FROM events ORDER BY seq")
      .map(({ correlation }) => correlation);
  // Each import must be there once and in the order of publishing, including those that came
  // before the new file was ready.
  await vi.waitFor(() => expect(stored()).toEqual(importIds));
  // One replacement is announced, however many events ran into the damage.
  expect(told).toHaveBeenCalledOnce();
  await recorder?.stop();
});
