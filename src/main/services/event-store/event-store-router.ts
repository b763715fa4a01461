import { ExternalAgentEventType } from "../../../../shared/agent/external-agent-event-type.ts";
import type { BusEvent } from "../../core/event-bus/bus-event.ts";
import type { EventRouter } from "../../core/event-bus/event-router.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { EventStoreRow } from "./event-store-row.ts";
import type { EventStoreWriter } from "./event-store-writer.ts";
import { mapToStoreEvent } from "./map-to-store-event.ts";
import { isLifecycleType } from "./operation-step.ts";
import type { PersistableEventRegistry } from "./persistable-event-registry.ts";

const FLUSH_INTERVAL_MS = 100;
const FLUSH_AT_ROWS = 10;
/** So many events are stored as they come in one turn of the event loop. The rest of a burst waits for the next turns. */
const MAX_EVENTS_PER_TURN = 50;
/** How long the next turns may take, and how many events they write at a time. */
const CATCH_UP_MS = 5;
const CATCH_UP_BATCH = 20;
/** Only reached when nothing could be written for very long. */
const MAX_WAITING_EVENTS = 1_000_000;

const UNNOTED_TYPES = /^(?:ipc|datagrid|system|stream):|^[^:.]*$/;

export interface EventStoreRouterOptions {
  /** Called once the start or end of an operation is stored. */
  readonly onPersist?: () => void;
  /** Whether a burst's events should wait even longer, so that the database can keep up. */
  readonly isDatabaseBehind?: () => boolean;
}

/** Brings the registered events of the bus into the event store. */
export class EventStoreRouter implements EventRouter {
  readonly routerName = "EventStoreRouter";
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.event-bus.event-store-router");
  readonly #writer: EventStoreWriter;
  readonly #registry: PersistableEventRegistry;
  readonly #options: EventStoreRouterOptions;
  #flushTimer: NodeJS.Timeout | undefined;
  /** Events that came faster than they can be written, or while nothing can be written at all. */
  #waiting: BusEvent[] = [];
  #nextTurn: NodeJS.Immediate | undefined;
  #storedInTurn = 0;
  #hasUntoldNews = false;
  #lostEvents = 0;

  constructor(
    writer: EventStoreWriter,
    registry: PersistableEventRegistry,
    options: EventStoreRouterOptions = {},
  ) {
    this.#writer = writer;
    this.#registry = registry;
    this.#options = options;
    this.#flushTimer = setInterval(() => this.#onTimer(), FLUSH_INTERVAL_MS).unref();
  }

  shouldRoute({ type, severity, metadata }: BusEvent): boolean {
    if (severity === "debug" || severity === "trace") return false;
    const domainType = this.#registry.resolve(type);
    if (domainType !== null) return !domainType.endsWith(".progress");
    if (!UNNOTED_TYPES.test(type) && type !== ExternalAgentEventType.CONTENT_DELTA) {
      this.#logger.debug("Unregistered event type dropped", { eventType: type, source: metadata?.source });
    }
    return false;
  }

  route(event: BusEvent): void {
    const domainType = this.#registry.resolve(event.type);
    if (domainType === null) return;
    const isBehind = this.#waiting.length > 0 || this.#writer.pendingCount >= FLUSH_AT_ROWS;
    if (isBehind || this.#storedInTurn >= MAX_EVENTS_PER_TURN) this.#postpone(event);
    else this.#store(event, domainType);
  }

  clearFlushTimer(): void {
    clearInterval(this.#flushTimer);
    this.#flushTimer = undefined;
  }

  /** Writes all that is left. To be called while the connection is still open. */
  dispose(): void {
    this.#stop();
    this.#writer.close();
  }

  /** Ends without writing, and gives what is left. */
  takeUnwritten(): EventStoreRow[] {
    this.#stop();
    return this.#writer.takePending();
  }

  #stop(): void {
    this.clearFlushTimer();
    clearImmediate(this.#nextTurn);
    this.#bufferWaiting(this.#waiting.length);
  }

  #store(event: BusEvent, domainType: string): void {
    this.#storedInTurn += 1;
    this.#scheduleTurn();
    this.#buffer(event, domainType);
    const isLifecycle = isLifecycleType(domainType);
    if (isLifecycle || this.#writer.pendingCount >= FLUSH_AT_ROWS) this.#writer.flush();
    if (isLifecycle) this.#options.onPersist?.();
  }

  // Whatever a publisher put into its event, the others are stored.
  #buffer(event: BusEvent, domainType: string): void {
    try {
      this.#writer.buffer(mapToStoreEvent(event, domainType));
    } catch (error) {
      this.#logger.error("An event can't be stored", { error, id: event.id, type: domainType });
    }
  }

  // Only the reference is kept, which takes no time: nobody changes what has been published.
  #postpone(event: BusEvent): void {
    if (this.#waiting.length < MAX_WAITING_EVENTS) {
      this.#waiting.push(event);
    } else if (this.#lostEvents++ === 0) {
      this.#logger.error("Too many events wait to be stored; further ones are lost", {
        waiting: this.#waiting.length,
      });
    }
  }

  #scheduleTurn(): void {
    this.#nextTurn ??= setImmediate(() => {
      this.#nextTurn = undefined;
      this.#storedInTurn = 0;
      this.#catchUp();
    });
  }

  #catchUp(): void {
    const endsAt = performance.now() + CATCH_UP_MS;
    while (this.#waiting.length > 0) {
      // The timer tries again.
      if (this.#writer.pendingCount >= FLUSH_AT_ROWS || this.#options.isDatabaseBehind?.()) return;
      if (performance.now() >= endsAt) {
        this.#scheduleTurn();
        return;
      }
      this.#bufferWaiting(CATCH_UP_BATCH);
      this.#writer.flush();
    }
  }

  #bufferWaiting(count: number): void {
    for (const event of this.#waiting.splice(0, count)) {
      const domainType = this.#registry.resolve(event.type)!;
      this.#buffer(event, domainType);
      this.#hasUntoldNews ||= isLifecycleType(domainType);
    }
  }

  #onTimer(): void {
    if (!this.#writer.isConnectionOpen()) {
      this.clearFlushTimer();
      return;
    }
    this.#writer.flush();
    if (this.#writer.pendingCount > 0) return;
    this.#catchUp();
    if (!this.#hasUntoldNews) return;
    this.#hasUntoldNews = false;
    this.#options.onPersist?.();
  }
}
