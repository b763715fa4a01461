import type { BusEvent } from "../bus-event.ts";
import { payloadId } from "./event-traits.ts";

/** Recognises events that repeat one which was let through a moment before. */
export class DuplicateFilter {
  readonly #windowMs: number;
  /** When each key was last let through. */
  readonly #recentEvents = new Map<string, number>();

  constructor(windowMs: number) {
    this.#windowMs = windowMs;
  }

  isDuplicate(event: BusEvent): boolean {
    const key = `${event.type}:${payloadId(event) ?? event.correlationId}`;
    const now = Date.now();
    const lastSeen = this.#recentEvents.get(key);
    if (lastSeen !== undefined && now - lastSeen < this.#windowMs) return true;
    this.#recentEvents.set(key, now);
    return false;
  }

  forgetOld(): void {
    const oldest = Date.now() - this.#windowMs;
    for (const [key, seenAt] of this.#recentEvents) if (seenAt <= oldest) this.#recentEvents.delete(key);
  }

  clear(): void {
    this.#recentEvents.clear();
  }
}
