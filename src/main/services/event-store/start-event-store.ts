/*
 * Sets up the recording of bus events in a database of their own and binds the registry that
 * decides which of them are stored. The registry comes first and outlives a failed start; the
 * recorder is then built from the container's services and started. Whenever the recorder reports
 * a write, an event goes back over the same bus to refresh the views of operations.
 */
import { DataGridEventType } from "../../../../shared/channels/data-grid.ts";
import type { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { ReplaceableDatabase } from "../../database/replaceable-database.ts";
import { BUILTIN_PERSISTABLE_EVENTS } from "./builtin-persistable-events.ts";
import { EventRecorder } from "./event-recorder.ts";
import { PersistableEventRegistry } from "./persistable-event-registry.ts";

/**
 * Whoever reads the history opens the same database by this name.
 */
export const EVENT_STORE_DATABASE = "eventstore.db";

const logger = OTelLoggerFactory.getLogger("kestrune.services.event-store");

/**
 * Stores the registered events of the bus from now on. Subsystems that start later can register theirs. Gives nothing
 * when the database can't be used.
 */
export async function startEventStore(container: DIContainer): Promise<EventRecorder | undefined> {
  // Stands before the try: the registry is bound even if the database fails, so other subsystems
  // can register their events regardless.
  const registry = provideRegistry(container);
  try {
    const bus = container.resolve(ServiceTokens.CentralEventBus);
    const recorder = new EventRecorder({
      database: new ReplaceableDatabase(container.resolve(ServiceTokens.DatabaseInfra), bus, {
        database: EVENT_STORE_DATABASE,
        schemaType: "eventstore",
        content: "The history of activities",
      }),
      bus,
      registry,
      redactors: container.resolve(ServiceTokens.RedactorRegistry),
      onPersist: () => invalidateOperations(bus),
    });
    // Awaited inside the try, so that a failure to open is caught here and doesn't reach the
    // caller.
    await recorder.start();
    return recorder;
  } catch (error) {
    // The application goes on without a history, and callers must reckon with undefined.
    logger.error("The event store can't be opened: what happens leaves no history", { error });
    return undefined;
  }
}

// A second attempt finds the registry of the first, in which others may have registered their events.
function provideRegistry(container: DIContainer): PersistableEventRegistry {
  // Registering the built-in list a second time in the same registry would throw at its first
  // channel, so it is done just once, when the registry is created.
  if (!container.hasBinding(ServiceTokens.PersistableEventRegistry)) {
    const registry = new PersistableEventRegistry();
    registry.register(BUILTIN_PERSISTABLE_EVENTS);
    container.bind(ServiceTokens.PersistableEventRegistry, registry, { type: "singleton" });
  }
  return container.resolve(ServiceTokens.PersistableEventRegistry);
}

/** Lets the window's views of operations refresh. */
function invalidateOperations(bus: CentralEventBus): void {
  const timestamp = Date.now();
  // The event belongs to no operation and is therefore its own correlation, such as
  // es-inv-1700000000000.
  const id = `es-inv-${timestamp}`;
  bus.publish({
    id,
    type: DataGridEventType.CACHE_INVALIDATE,
    timestamp,
    category: "SYSTEM",
    severity: "info",
    correlationId: id,
    data: { database: "eventstore", entities: ["eventstore-operations"], operation: "update", timestamp },
  });
}
