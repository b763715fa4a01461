import type { BusEvent } from "../bus-event.ts";

/** Watches the bus's events without delivering them anywhere. */
export interface EventObserver {
  onEvent(event: BusEvent): Promise<void>;
}
