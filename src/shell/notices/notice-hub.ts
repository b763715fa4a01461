import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import type { Subscribe } from "../api/notice.ts";

type Listener = (notice: never) => void;

/** Keeps the listeners of one object's notices and runs them in order. */
export class NoticeHub<Notices> {
  readonly #listeners = new Map<keyof Notices, Set<Listener>>();
  readonly #held = new Map<keyof Notices, Notices[keyof Notices][]>();
  readonly #logger: NamedLogger;

  constructor(logger: NamedLogger = console) {
    this.#logger = logger;
  }

  readonly on: Subscribe<Notices> = (name, listener) => {
    // Subscribing one function twice calls it twice, and each subscription ends alone.
    const own: Listener = (notice) => listener(notice);
    const listeners = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, listeners.add(own));
    if (this.#held.has(name)) queueMicrotask(() => this.#deliverHeld(name));
    return () => listeners.delete(own);
  };

  /** Every listener hears of it, whatever the ones before it do. */
  emit<Name extends keyof Notices>(name: Name, notice: Notices[Name]): void {
    for (const listener of Array.from(this.#listeners.get(name) ?? [])) {
      try {
        listener(notice as never);
      } catch (error) {
        this.#logger.error(`A listener of "${String(name)}" failed`, { error });
      }
    }
  }

  /** Like `emit`, but with nobody listening yet the notice waits for the first who does. */
  emitOrHold<Name extends keyof Notices>(name: Name, notice: Notices[Name]): void {
    if (this.#listeners.get(name)?.size) this.emit(name, notice);
    else this.#held.set(name, [...(this.#held.get(name) ?? []), notice]);
  }

  /** Forgets the listeners of one notice. */
  drop(name: keyof Notices): void {
    this.#listeners.get(name)?.clear();
  }

  #deliverHeld(name: keyof Notices): void {
    const held = this.#held.get(name) ?? [];
    this.#held.delete(name);
    for (const notice of held) this.emitOrHold(name, notice);
  }
}
