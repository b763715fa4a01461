/*
 * Splits each added event over its channels and holds it in one batch per channel and category
 * until that batch is full, its timer fires or flushAll is called. A full batch goes out inside
 * add itself, so a category with a maxSize of 1 never waits. However a batch ends, its events
 * leave one by one through the callback, in batch order.
 */
import { BATCH_STRATEGIES, type BatchStrategy, batchCategory } from "./batch-strategy.ts";
import { payloadId } from "./event-traits.ts";
import type { QueuedEvent } from "./queued-event.ts";

interface Batch {
  readonly channel: string;
  events: QueuedEvent[];
  timer?: NodeJS.Timeout;
}

/** Gathers events of one channel and category, so that the window is woken once for several. */
export class EventBatches {
  readonly #send: (queued: QueuedEvent, channel: string) => void;
  readonly #batches = new Map<string, Batch>();

  constructor(send: (queued: QueuedEvent, channel: string) => void) {
    this.#send = send;
  }

  add(queued: QueuedEvent): void {
    const category = batchCategory(queued.event);
    const strategy = BATCH_STRATEGIES[category];
    for (const channel of queued.channels) {
      const key = `${channel}||${category}`;
      const batch = this.#batches.get(key) ?? { channel, events: [] };
      this.#batches.set(key, batch);
      batch.events = combine(batch.events, queued, strategy);
      if (batch.events.length >= strategy.maxSize) this.#flush(key);
      else if (strategy.maxWaitMs > 0) batch.timer ??= setTimeout(() => this.#flush(key), strategy.maxWaitMs);
    }
  }

  flushAll(): void {
    for (const key of Array.from(this.#batches.keys())) this.#flush(key);
  }

  #flush(key: string): void {
    const batch = this.#batches.get(key);
    if (!batch) return;
    // Removed before sending, so that an event added from within the callback opens a new batch.
    this.#batches.delete(key);
    // The timer knows only the key: left running, it would end a later batch under that key too
    // early.
    clearTimeout(batch.timer);
    for (const queued of batch.events) this.#send(queued, batch.channel);
  }
}

function combine(
  events: readonly QueuedEvent[],
  added: QueuedEvent,
  { combineStrategy }: BatchStrategy,
): QueuedEvent[] {
  if (combineStrategy === "replace") return [added];
  const older =
    combineStrategy === "merge"
      ? events.findIndex(({ event }) => payloadId(event) === payloadId(added.event))
      : -1;
  return older < 0 ? [...events, added] : events.with(older, added);
}
