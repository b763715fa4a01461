import { DataGridEventType } from "../../../../shared/channels/data-grid.ts";
import type { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { BackgroundCheckpoints } from "./background-checkpoints.ts";
import { BUILTIN_PERSISTABLE_EVENTS } from "./builtin-persistable-events.ts";
import { EventStoreRouter } from "./event-store-router.ts";
import { EventStoreWriter } from "./event-store-writer.ts";
import { PersistableEventRegistry } from "./persistable-event-registry.ts";

export const EVENT_STORE_DATABASE = "eventstore.db";

const logger = OTelLoggerFactory.getLogger("kestrune.services.event-store");

/**
 * Stores the registered events of the bus from now on. Subsystems that start later can register theirs. Gives what
 * writes the last events, to be called just before the databases close; nothing when the database can't be used.
 */
export async function startEventStore(container: DIContainer): Promise<(() => Promise<void>) | undefined> {
  const registry = provideRegistry(container);
  try {
    const { migrationManager, connectionManager } = container.resolve(ServiceTokens.DatabaseInfra);
    const { success, error } = await migrationManager.migrate(EVENT_STORE_DATABASE, "eventstore");
    if (!success) throw new Error(error);
    const connection = connectionManager.getRawConnection(EVENT_STORE_DATABASE);
    const writer = new EventStoreWriter(connection, container.resolve(ServiceTokens.RedactorRegistry));
    const checkpoints = new BackgroundCheckpoints(connection);
    const bus = container.resolve(ServiceTokens.CentralEventBus);
    const router = new EventStoreRouter(writer, registry, {
      onPersist: () => invalidateOperations(bus),
      isDatabaseBehind: () => checkpoints.isRunning,
    });
    const detach = bus.attachRouter(router);
    return async () => {
      detach();
      router.dispose();
      await checkpoints.stop();
    };
  } catch (error) {
    logger.error("The event store can't be opened: what happens leaves no history", { error });
    return undefined;
  }
}

// A second attempt finds the registry of the first, in which others may have registered their events.
function provideRegistry(container: DIContainer): PersistableEventRegistry {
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
  const id = `es-inv-${timestamp}`;
  bus.publish({
    id,
    type: DataGridEventType.CACHE_INVALIDATE,
    timestamp,
    category: "SYSTEM",
    severity: "info",
    correlationId: id,
    data: {
      database: "eventstore",
      entities: ["eventstore-operations"],
      operation: "update",
      timestamp,
    },
  });
}
