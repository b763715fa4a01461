/*
 * Holds the main window for the whole process and delivers events and signals to it. Events go
 * straight to the window, while global signals first reach the listeners inside the process.
 * Handler families are created with the current window and this manager, kept in a set and
 * released together by cleanup. The window is checked again before each send, so a closed one
 * means a log entry and not an exception.
 */
import type { ShellWindow } from "../../../shell/api/window.ts";
import { DIContainer } from "../container/di-container.ts";
import { ServiceTokens } from "../container/service-tokens.ts";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import type { HandlerFamily, RequestHandlers } from "./handler-family.ts";

export type GlobalListener = (...args: unknown[]) => unknown;

/** Knows the main window, the older request handlers and who listens to signals of the whole process. */
export class EventManager {
  static #instance: EventManager | undefined;

  readonly #logger = OTelLoggerFactory.getLogger("kestrune.events");
  readonly #handlers = new Set<RequestHandlers>();
  readonly #globalListeners = new Map<string, Set<GlobalListener>>();
  #window: ShellWindow | undefined;

  /**
   * Returning an object from a constructor makes "new" yield that object. A second construction
   * therefore gives the first manager, with its window, families and listeners, and the fresh one
   * is discarded.
   */
  constructor() {
    // biome-ignore lint/correctness/noConstructorReturn: whoever constructs it again must reach the same window.
    if (EventManager.#instance) return EventManager.#instance;
    EventManager.#instance = this;
  }

  static getInstance(): EventManager {
    // The container is asked only when nobody has constructed a manager yet.
    return EventManager.#instance ?? DIContainer.getInstance().resolve(ServiceTokens.EventManager);
  }

  setWindow(window: ShellWindow): void {
    this.#window = window;
    this.#logger.info("Window set in EventManager");
  }

  registerHandler(family: HandlerFamily): void {
    try {
      const { domain } = family.getMetadata();
      this.#logger.info("Registering handler for domain", { domain });
      // The family gets the window known at this moment, or undefined if none was set. A later
      // setWindow changes the manager's window but not this configuration object.
      const handlers = family.getInstance({ window: this.#window, service: this });
      // Added before setup, so that cleanup also reaches a family whose setup threw half way.
      this.#handlers.add(handlers);
      handlers.setup();
    } catch (error) {
      this.#logger.error("Failed to register handler", { error });
      throw error;
    }
  }

  getHandlers(): ReadonlySet<RequestHandlers> {
    return this.#handlers;
  }

  /** Sends the event to the main window, on the channel that its type names. */
  emit(event: { readonly type: string }): void {
    const window = this.#openWindow();
    if (window) window.page.send(event.type, event);
    else this.#logger.warn("No window available for event emission", { type: event.type });
  }

  /**
   * Listeners are kept in a set, so the same callback subscribed twice under a name is called
   * once, and a single unsubscribe removes it.
   */
  subscribeToGlobal(name: string, callback: GlobalListener): () => void {
    const listeners = this.#globalListeners.get(name) ?? new Set();
    this.#globalListeners.set(name, listeners.add(callback));
    return () => {
      listeners.delete(callback);
      // The identity check matters after a cleanup. If "quit" has since been given a new set, a
      // late unsubscribe from the old one must not delete the new listeners.
      if (listeners.size === 0 && this.#globalListeners.get(name) === listeners) {
        this.#globalListeners.delete(name);
      }
    };
  }

  /** Calls the signal's listeners, then sends its arguments to the main window on a channel of the same name. */
  emitGlobal(name: string, ...args: unknown[]): void {
    // Goes through a copy, so a listener that subscribes another during the signal doesn't extend
    // the current round.
    for (const listener of Array.from(this.#globalListeners.get(name) ?? []))
      this.#call(listener, name, args);
    const window = this.#openWindow();
    // The arguments travel as one array: emitGlobal("quit", "now", 1) sends ["now", 1].
    if (window) window.page.send(name, args);
    else this.#logger.debug("No window available for global event emission", { name });
  }

  /**
   * Forgets the listeners first, then cleans the families up one by one; a failing one is logged
   * and the rest still get their turn. The manager itself remains and can be given a window and
   * families again.
   */
  cleanup(): void {
    this.#logger.info("Starting EventManager cleanup");
    this.#globalListeners.clear();
    for (const handlers of this.#handlers) {
      try {
        handlers.cleanup?.();
      } catch (error) {
        this.#logger.error("Handler cleanup failed", { error });
      }
    }
    this.#handlers.clear();
    this.#window = undefined;
    this.#logger.info("EventManager cleanup complete");
  }

  #openWindow(): ShellWindow | undefined {
    const window = this.#window;
    return window && !window.isDestroyed() && !window.page.isDestroyed() ? window : undefined;
  }

  /**
   * Keeps a listener's failure away from the other listeners and the emitter. Promises aren't
   * awaited, so a slow listener delays nobody, but a later rejection is still logged.
   */
  #call(listener: GlobalListener, name: string, args: unknown[]): void {
    const report = (error: unknown) => this.#logger.error("Error in global event listener", { name, error });
    try {
      const pending = listener(...args);
      if (pending instanceof Promise) pending.catch(report);
    } catch (error) {
      report(error);
    }
  }
}
