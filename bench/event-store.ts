// A burst of 100,000 events: what it costs on a bus that stores them, on a bare bus, and how long the main thread is
// held up in one piece until all of them are stored.
import { rmSync } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";
import { ImportRunEventType } from "../shared/channels/import.ts";
import { createBusEvent } from "../src/main/core/event-bus/bus-event.ts";
import { CentralEventBus } from "../src/main/core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { initializeDatabaseInfrastructure } from "../src/main/database/initialize-database-infrastructure.ts";
import { RedactorRegistry } from "../src/main/services/action-registry/redactor-registry.ts";
import { BackgroundCheckpoints } from "../src/main/services/event-store/background-checkpoints.ts";
import { BUILTIN_PERSISTABLE_EVENTS } from "../src/main/services/event-store/builtin-persistable-events.ts";
import { EventStoreRouter } from "../src/main/services/event-store/event-store-router.ts";
import { EventStoreWriter } from "../src/main/services/event-store/event-store-writer.ts";
import { PersistableEventRegistry } from "../src/main/services/event-store/persistable-event-registry.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const EVENTS = 100_000;
const MAX_STALL_MS = 50;
const BARE_TURN_MS = 8;
const BARE_TURNS_MS = 10_000;

// Set before anything else is built, so that lesser messages don't add to the measured times.
OTelLoggerFactory.setLogLevel("error");
const folder = makeTemporaryFolder();
const { connectionManager, migrationManager, quotaEnforcer } = initializeDatabaseInfrastructure({
  appDataPath: folder,
  vaultsBasePath: folder,
});
// The tables must exist before the writer and the count below use them.
await migrationManager.migrate("eventstore.db", "eventstore");
const connection = connectionManager.getRawConnection("eventstore.db");
const checkpoints = new BackgroundCheckpoints(connection);
const registry = new PersistableEventRegistry();
registry.register(BUILTIN_PERSISTABLE_EVENTS);
const router = new EventStoreRouter(new EventStoreWriter(connection, new RedactorRegistry()), registry, {
  // Asked anew at each call, so the router learns whether a checkpoint is running at that moment.
  isDatabaseBehind: () => checkpoints.isRunning,
});
const storingBus = new CentralEventBus();
storingBus.attachRouter(router);
const bareBus = new CentralEventBus();
// Accepts each event and does nothing with it, so the bare bus still pays for asking and calling a
// router, and the difference is down to storing.
bareBus.attachRouter({ routerName: "Bare", shouldRoute: () => true, route() {} });

/**
 * Made once and outside the measurement; both buses publish the very same objects. One in ten is a
 * completed import, 10,000 in all, and the others are stages.
 */
const burst = Array.from({ length: EVENTS }, (_, index) =>
  createBusEvent({
    type: index % 10 === 0 ? ImportRunEventType.IMPORT_COMPLETED : "import.stage.completed",
    category: "SYSTEM",
    severity: "info",
    data: { importId: `import-${index % 100}`, stage: "parsing", blocks: index, datastoreName: "Letters" },
  }),
);

// Warms up the code of the bus on the bare one. The storing bus must get the burst only once,
// since the wait below ends when the highest seq is exactly EVENTS.
for (let round = 0; round < 5; round += 1) publishAll(bareBus);
const bareMs = publishAll(bareBus);
const storingMs = publishAll(storingBus);
/**
 * With pluck the query gives the number itself instead of a row, and COALESCE makes it 0 while the
 * table is empty.
 */
const count = connection.prepare("SELECT COALESCE(MAX(seq), 0) FROM events").pluck();
/**
 * The watch starts when publishAll has returned, so neither the total nor the longest stall
 * includes the publishing, which is reported by itself.
 */
const { longestMs, totalMs } = await watchTurns(() => count.get() === EVENTS);
const bareStallMs = await watchBareTurns();
// What writes is stopped first, then the checkpoints that use the connection, then the
// connections; only after that can the folder go.
router.dispose();
await checkpoints.stop();
await connectionManager.closeAllConnections();
quotaEnforcer.destroy();
rmSync(folder, { recursive: true });

console.log(
  `${EVENTS} events published in one go: ${storingMs.toFixed(0)} ms, bare bus ${bareMs.toFixed(0)} ms`,
);
console.log(`all stored after ${(totalMs / 1000).toFixed(1)} s`);
console.log(
  `longest stall ${longestMs.toFixed(0)} ms (at most ${MAX_STALL_MS}), of a bare loop ${bareStallMs.toFixed(0)} ms`,
);
console.log(`ratio ${(storingMs / bareMs).toFixed(2)}`);

function publishAll(bus: CentralEventBus): number {
  const startedAt = performance.now();
  for (const event of burst) bus.publish(event);
  return performance.now() - startedAt;
}

/** Tells how long the longest turn of the event loop took until then. */
async function watchTurns(isDone: () => boolean): Promise<{ longestMs: number; totalMs: number }> {
  const startedAt = performance.now();
  let longestMs = 0;
  for (let turnedAt = startedAt; !isDone(); ) {
    // Lets the event loop go round once, so that whatever else is waiting there runs and shows up
    // in the difference.
    await nextTurn();
    const now = performance.now();
    longestMs = Math.max(longestMs, now - turnedAt);
    turnedAt = now;
  }
  return { longestMs, totalMs: performance.now() - startedAt };
}

/** What other programs take away: turns that only compute, as long as those that store. */
async function watchBareTurns(): Promise<number> {
  const endsAt = performance.now() + BARE_TURNS_MS;
  const { longestMs } = await watchTurns(() => {
    // Keeps the thread busy for 8 ms in each turn. What the longest turn takes beyond that comes
    // from outside this loop, and tells how much of a stall to put down to the machine.
    for (const startedAt = performance.now(); performance.now() - startedAt < BARE_TURN_MS; );
    return performance.now() > endsAt;
  });
  return longestMs;
}
