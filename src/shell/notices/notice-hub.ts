import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import type { Subscribe } from "../api/notice.ts";

type Listener = (notice: never) => void;

/** Keeps the listeners of one object's notices and runs them in order. */
export class NoticeHub<Notices> {
  readonly #listeners = new Map<keyof Notices, Set<Listener>>();
  readonly #logger: NamedLogger;

  constructor(logger: NamedLogger = console) {
    this.#logger = logger;
  }

  readonly on: Subscribe<Notices> = (name, listener) => {
    // Subscribing one function twice calls it twice, and each subscription ends alone.
    const own: Listener = (notice) => listener(notice);
    const listeners = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, listeners.add(own));
    return () => listeners.delete(own);
  };

  /** Every listener hears of it, whatever the ones before it do. */
  emit<Name extends keyof Notices>(name: Name, notice: Notices[Name]): void {
    for (const listener of [...(this.#listeners.get(name) ?? [])]) {
      try {
        listener(notice as never);
      } catch (error) {
        this.#logger.error(`A listener of "${String(name)}" failed`, { error });
      }
    }
  }

  hasListeners(name: keyof Notices): boolean {
    return (this.#listeners.get(name)?.size ?? 0) > 0;
  }

  /** Forgets the listeners of one notice. */
  drop(name: keyof Notices): void {
    this.#listeners.get(name)?.clear();
  }
}
