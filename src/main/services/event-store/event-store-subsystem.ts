import type Database from "better-sqlite3";
import { EventStoreIpcChannel } from "../../../../shared/channels/event-store.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { eventStoreChannelConfig } from "./event-store-channel-config.ts";
import { EventStoreQuery } from "./event-store-query.ts";
import { EventStoreReader } from "./event-store-reader.ts";
import { parseEventStoreRow } from "./parse-event-store-row.ts";

/** Answers what the window asks about stored events. */
export class EventStoreSubsystem extends SubSystemBaseClass<typeof eventStoreChannelConfig> {
  readonly #connect: () => Database.Database;

  constructor(eventBus: CentralEventBus, connect: () => Database.Database) {
    super(eventBus, { subsystemName: "event-store", channelConfig: eventStoreChannelConfig });
    this.#connect = connect;
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    this.onIpcEvent(EventStoreIpcChannel.EVENTSTORE_QUERY_EVENTS, (request) =>
      new EventStoreQuery(this.#connect()).query(request),
    );
    this.onIpcEvent(EventStoreIpcChannel.EVENTSTORE_GET_OPERATION, ({ correlationId }) => ({
      operation: new EventStoreReader(this.#connect()).getOperation(correlationId),
    }));
    this.onIpcEvent(EventStoreIpcChannel.EVENTSTORE_GET_EVENTS_BY_CORRELATION, ({ correlationId }) => ({
      events: new EventStoreReader(this.#connect())
        .getEventsByCorrelation(correlationId)
        .map(parseEventStoreRow),
    }));
  }
}
