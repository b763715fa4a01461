/*
 * Announces changes on the event bus, either at once or gathered into one batch event. With a
 * window above 0, the first change starts a timer and later ones join the queue until `flush`
 * sends them all. A caller may also flush early, so that nothing stays queued when it stops.
 */
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { SSEventType } from "../../core/event-bus/ss-event-type.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { FileSystemItem, MinimalFileSystemItem } from "../paths/file-system-item.ts";

export interface ExternalChange {
  /** The event that announces it. */
  readonly type: string;
  readonly item: FileSystemItem | MinimalFileSystemItem;
  readonly changeType: "add" | "modify" | "delete";
}

/** Tells the bus what other programs did to watched files: one by one or, with a batch window, together. */
export class ExternalChanges {
  readonly #eventBus: Pick<CentralEventBus, "publish">;
  readonly #logger: NamedLogger;
  readonly #batchWindowMs: number;
  #batchedEvents: ExternalChange[] = [];
  /**
   * Set while a batch window is open.
   */
  #batchTimer: NodeJS.Timeout | undefined;

  constructor(eventBus: Pick<CentralEventBus, "publish">, logger: NamedLogger, batchWindowMs: number) {
    this.#eventBus = eventBus;
    this.#logger = logger;
    this.#batchWindowMs = batchWindowMs;
  }

  publish(change: ExternalChange): void {
    const { type, item, changeType } = change;
    this.#logger.debug("Published filesystem event", { type, name: item.name, changeType });
    if (this.#batchWindowMs > 0) {
      this.#batchedEvents.push(change);
      // Later changes don't extend the window: with 500 ms, changes at 100, 250 and 400 are all
      // sent at 600.
      this.#batchTimer ??= setTimeout(() => this.flush(), this.#batchWindowMs);
    } else {
      this.#send(type, { item, source: "external", changeType });
    }
  }

  /** Publishes what waits for the end of the batch window. */
  flush(): void {
    // On an early flush the timer is still pending and would cut the next window short.
    clearTimeout(this.#batchTimer);
    this.#batchTimer = undefined;
    const events = this.#batchedEvents;
    // No batch is sent with a count of 0.
    if (events.length === 0) return;
    // A new array rather than an emptied one, because the event carries the old one. Changes
    // published during the sending go into the next batch.
    this.#batchedEvents = [];
    this.#send(SSEventType.FILESYSTEM_EXTERNAL_BATCH, { count: events.length, events });
  }

  #send(type: string, data: unknown): void {
    this.#eventBus.publish(createBusEvent({ type, category: "FILESYSTEM", severity: "info", data }));
  }
}
