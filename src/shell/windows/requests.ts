/*
 * Routes what pages send by the name of its channel. A request is answered by the channel's one
 * handler, and waits for services that are still starting if there is none yet. A message goes to
 * the channel's listeners in the order in which they subscribed. Handlers and listeners are kept
 * apart, so one channel name can have both.
 */
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import type { RequestEvent, RequestHandler, RequestHub } from "../api/request-hub.ts";

interface Subscription {
  readonly listener: RequestHandler;
  readonly isOnce: boolean;
}

export class Requests implements RequestHub {
  readonly #logger: NamedLogger;
  readonly #handlers = new Map<string, RequestHandler>();
  /**
   * The lists are replaced, never changed in place, so a delivery under way goes on over the list
   * it began with.
   */
  readonly #subscriptions = new Map<string, readonly Subscription[]>();
  readonly #unanswered = new Set<Promise<unknown>>();
  #lastHandlers: Promise<unknown> = Promise.resolve();

  constructor(logger: NamedLogger = console) {
    this.#logger = logger;
  }

  handle(channel: string, handler: RequestHandler): void {
    if (this.#handlers.has(channel)) {
      throw new Error(`There is already a handler for the channel "${channel}".`);
    }
    this.#handlers.set(channel, handler);
  }

  removeHandler(channel: string): void {
    this.#handlers.delete(channel);
  }

  expectHandlers(until: Promise<unknown>): void {
    // Chained to the earlier promise, so the wait covers all services announced so far. A service
    // that fails to start ends its part of the wait too.
    this.#lastHandlers = Promise.allSettled([this.#lastHandlers, until]);
  }

  on(channel: string, listener: RequestHandler): void {
    this.#subscribe(channel, { listener, isOnce: false });
  }

  once(channel: string, listener: RequestHandler): void {
    this.#subscribe(channel, { listener, isOnce: true });
  }

  removeListener(channel: string, listener: RequestHandler): void {
    // Of a listener that subscribed twice, only the latest subscription goes.
    const subscription = this.#subscriptions.get(channel)?.findLast((each) => each.listener === listener);
    if (subscription) this.#unsubscribe(channel, subscription);
  }

  removeAllListeners(channel?: string): void {
    if (channel === undefined) this.#subscriptions.clear();
    else this.#subscriptions.delete(channel);
  }

  /** The answer to a page's request; fails as the handler does. */
  async answer(event: RequestEvent, channel: string, args: readonly unknown[]): Promise<unknown> {
    // Services announced after this point don't prolong the wait.
    if (!this.#handlers.has(channel)) await this.#lastHandlers;
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`There is no handler for the channel "${channel}".`);
    // The async wrapper turns a handler's immediate throw into a rejection and a plain value into
    // a promise, so each call can be tracked alike.
    const answer = (async () => handler(event, ...args))();
    this.#unanswered.add(answer);
    try {
      return await answer;
    } finally {
      this.#unanswered.delete(answer);
    }
  }

  /** The answers that handlers are still at. */
  listUnanswered(): readonly Promise<unknown>[] {
    return [...this.#unanswered];
  }

  /** Hands a one-way message to the channel's listeners, which may set `event.returnValue`. */
  deliver(event: RequestEvent, channel: string, args: readonly unknown[]): void {
    for (const subscription of this.#subscriptions.get(channel) ?? []) {
      // Goes before the call, so a listener that causes the same message again isn't called a
      // second time.
      if (subscription.isOnce) this.#unsubscribe(channel, subscription);
      try {
        subscription.listener(event, ...args);
      } catch (error) {
        this.#logger.error(`A listener of the channel "${channel}" failed`, { error });
      }
    }
  }

  #subscribe(channel: string, subscription: Subscription): void {
    this.#subscriptions.set(channel, [...(this.#subscriptions.get(channel) ?? []), subscription]);
  }

  #unsubscribe(channel: string, subscription: Subscription): void {
    const subscriptions = this.#subscriptions.get(channel) ?? [];
    this.#subscriptions.set(
      channel,
      subscriptions.filter((each) => each !== subscription),
    );
  }
}
