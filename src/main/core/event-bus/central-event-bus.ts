import type { BusEvent } from "./bus-event.ts";
import type { EventRouter } from "./event-router.ts";

export type BusEventHandler = (event: BusEvent) => unknown;

/** Carries every bus event to the subscribers of its type and offers it to every attached router. */
export class CentralEventBus {
  readonly #routers: EventRouter[] = [];
  readonly #byType = new Map<string, Set<{ handler: BusEventHandler }>>();
  readonly #everyEvent = new Set<{ handler: BusEventHandler }>();

  get routers(): readonly EventRouter[] {
    return this.#routers;
  }

  /** Returns what detaches the router again, without destroying it. */
  attachRouter(router: EventRouter): () => void {
    this.#routers.push(router);
    return () => {
      const index = this.#routers.indexOf(router);
      if (index >= 0) this.#routers.splice(index, 1);
    };
  }

  publish(event: BusEvent): void {
    for (const { handler } of [...(this.#byType.get(event.type) ?? []), ...this.#everyEvent]) {
      contain(event, () => handler(event));
    }
    for (const router of [...this.#routers]) {
      contain(event, () => (router.shouldRoute(event) ? router.route(event) : undefined));
    }
  }

  /** Follows one event type or, given only a handler, every event. */
  subscribe(handler: BusEventHandler): () => void;
  subscribe(type: string, handler: BusEventHandler): () => void;
  subscribe(typeOrHandler: string | BusEventHandler, handler?: BusEventHandler): () => void {
    if (typeof typeOrHandler === "function") return addTo(this.#everyEvent, typeOrHandler);
    const subscriptions = this.#byType.get(typeOrHandler) ?? new Set();
    this.#byType.set(typeOrHandler, subscriptions);
    const remove = addTo(subscriptions, handler!);
    return () => {
      remove();
      if (subscriptions.size === 0 && this.#byType.get(typeOrHandler) === subscriptions) {
        this.#byType.delete(typeOrHandler);
      }
    };
  }
}

// Wrapped, so that the same handler can be subscribed twice and each subscription ends on its own.
function addTo(subscriptions: Set<{ handler: BusEventHandler }>, handler: BusEventHandler): () => void {
  const subscription = { handler };
  subscriptions.add(subscription);
  return () => subscriptions.delete(subscription);
}

// One failing consumer must not keep an event from the others, nor fail its publisher.
function contain(event: BusEvent, deliver: () => unknown): void {
  const report = (error: unknown) => console.error(`A consumer of "${event.type}" failed:`, error);
  try {
    const pending = deliver();
    if (pending instanceof Promise) pending.catch(report);
  } catch (error) {
    report(error);
  }
}
