import { isApproval } from "./event-traits.ts";
import type { QueuedEvent, QueuePriority } from "./queued-event.ts";

const RANKS = ["high", "normal", "low"] as const satisfies readonly QueuePriority[];

/** Holds a limited number of events until the window can take them. */
export class WaitingEvents {
  readonly #capacity: number;
  #queues: Record<QueuePriority, QueuedEvent[]> = { high: [], normal: [], low: [] };

  constructor(capacity: number) {
    this.#capacity = capacity;
  }

  get size(): number {
    return RANKS.reduce((size, rank) => size + this.#queues[rank].length, 0);
  }

  /** Answers the event that found no room: the new one, unless it is an approval that displaced another. */
  add(queued: QueuedEvent): QueuedEvent | undefined {
    let displaced: QueuedEvent | undefined;
    if (this.size >= this.#capacity) {
      displaced = isApproval(queued.event) ? this.#removeLeastImportant() : undefined;
      if (!displaced) return queued;
    }
    this.#queues[queued.priority].push(queued);
    return displaced;
  }

  /** By rank, and in their order within each. */
  takeAll(): QueuedEvent[] {
    return this.#take(() => true);
  }

  takeFor(channels: readonly string[]): QueuedEvent[] {
    return this.#take((queued) => queued.channels.some((channel) => channels.includes(channel)));
  }

  #take(isWanted: (queued: QueuedEvent) => boolean): QueuedEvent[] {
    // As nearly always: every event on its way to the window asks.
    if (this.size === 0) return [];
    return RANKS.flatMap((rank) => {
      const { wanted = [], others = [] } = Object.groupBy(this.#queues[rank], (queued) =>
        isWanted(queued) ? "wanted" : "others",
      );
      this.#queues[rank] = others;
      return wanted;
    });
  }

  #removeLeastImportant(): QueuedEvent | undefined {
    for (const rank of RANKS.toReversed()) {
      const queue = this.#queues[rank];
      const newest = queue.findLastIndex(({ event }) => !isApproval(event));
      if (newest >= 0) return queue.splice(newest, 1)[0];
    }
    return undefined;
  }
}
