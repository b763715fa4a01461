import type { BusEvent } from "../bus-event.ts";

export type QueuePriority = "high" | "normal" | "low";

/** An event on its way to the window. */
export interface QueuedEvent {
  readonly event: BusEvent;
  readonly priority: QueuePriority;
  /** When it was first held, in milliseconds since the epoch. */
  readonly timestamp: number;
  /** How often the window was gone when its turn came. */
  readonly retryCount: number;
  readonly channels: readonly string[];
}
