/*
 * Registers four IPC handlers that answer questions about stored events, all through one private
 * read helper. Each request asks the injected function for a connection and builds its query
 * object on it, so the class itself keeps no connection between requests. A failed read goes to an
 * optional callback and is still thrown to whoever asked.
 */
import type Database from "better-sqlite3";
import { EventStoreIpcChannel } from "../../../../shared/channels/event-store.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { eventStoreChannelConfig } from "./event-store-channel-config.ts";
import { EventStoreQuery } from "./event-store-query.ts";
import { EventStoreReader } from "./event-store-reader.ts";
import { parseEventStoreRow } from "./parse-event-store-row.ts";

/** Answers what the window asks about stored events. */
export class EventStoreSubsystem extends SubSystemBaseClass<typeof eventStoreChannelConfig> {
  readonly #connect: () => Database.Database;
  readonly #onFailure: ((error: unknown) => void) | undefined;

  constructor(
    eventBus: CentralEventBus,
    connect: () => Database.Database,
    onFailure?: (error: unknown) => void,
  ) {
    super(eventBus, { subsystemName: "event-store", channelConfig: eventStoreChannelConfig });
    this.#connect = connect;
    this.#onFailure = onFailure;
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    this.onIpcEvent(EventStoreIpcChannel.EVENTSTORE_QUERY_EVENTS, (request) =>
      this.#read((connection) => new EventStoreQuery(connection).query(request)),
    );
    this.onIpcEvent(EventStoreIpcChannel.EVENTSTORE_GET_OPERATION, ({ correlationId }) =>
      this.#read((connection) => ({
        operation: new EventStoreReader(connection).getOperation(correlationId),
      })),
    );
    // The rows are parsed inside the read, so one that fails to parse is reported like a failed
    // query.
    this.onIpcEvent(EventStoreIpcChannel.EVENTSTORE_GET_EVENTS_BY_CORRELATION, ({ correlationId }) =>
      this.#read((connection) => ({
        events: new EventStoreReader(connection)
          .getEventsByCorrelation(correlationId)
          .map(parseEventStoreRow),
      })),
    );
    // The comparison code is loaded and the receipt store looked up when a comparison is asked
    // for, so initializing needs neither. Both come before the read, and their failures don't
    // reach the failure callback.
    this.onIpcEvent(EventStoreIpcChannel.EVENTSTORE_DIFF_RUNS, async (request) => {
      const { EventStoreDiff } = await import("../observability/comparison/event-store-diff.ts");
      const receipts = findService(ServiceTokens.ReceiptStore);
      return this.#read((connection) => new EventStoreDiff(connection, receipts).diff(request));
    });
  }

  /**
   * Connecting happens inside the try, so a database that can't be opened is reported too. The
   * callback given here has to be synchronous: a promise that rejects later would slip past the
   * catch.
   */
  #read<Answer>(read: (connection: Database.Database) => Answer): Answer {
    try {
      return read(this.#connect());
    } catch (error) {
      this.#onFailure?.(error);
      throw error;
    }
  }
}
