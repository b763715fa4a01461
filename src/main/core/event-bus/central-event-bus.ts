import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import type { BusEvent } from "./bus-event.ts";
import type { EventRouter } from "./event-router.ts";

export type BusEventHandler = (event: BusEvent) => unknown;

type Subscriptions = Set<{ readonly handler: BusEventHandler }>;

const logger = OTelLoggerFactory.getLogger("kestrune.event-bus.central-event-bus");

/** Carries every bus event to the subscribers of its type and offers it to every attached router. */
export class CentralEventBus {
  readonly #routers: EventRouter[] = [];
  readonly #byType = new Map<string, Subscriptions>();
  readonly #everyEvent: Subscriptions = new Set();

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
    const ofType = this.#byType.get(event.type);
    if (ofType) deliver(event, ofType);
    deliver(event, this.#everyEvent);
    for (const router of Array.from(this.#routers)) {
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
function addTo(subscriptions: Subscriptions, handler: BusEventHandler): () => void {
  const subscription = { handler };
  subscriptions.add(subscription);
  return () => subscriptions.delete(subscription);
}

// A handler may subscribe or unsubscribe others: newcomers wait for the next event, leavers hear no more.
function deliver(event: BusEvent, subscriptions: Subscriptions): void {
  for (const subscription of Array.from(subscriptions)) {
    if (subscriptions.has(subscription)) contain(event, () => subscription.handler(event));
  }
}

// One failing consumer must not keep an event from the others, nor fail its publisher.
function contain(event: BusEvent, consume: () => unknown): void {
  const report = (error: unknown) => logger.error(`A consumer of "${event.type}" failed`, { error });
  try {
    const pending = consume();
    if (pending instanceof Promise) pending.catch(report);
  } catch (error) {
    report(error);
  }
}
