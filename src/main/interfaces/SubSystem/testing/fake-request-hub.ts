/*
 * Plays the request hub in memory. Answering handlers, one per channel, and one-way listeners,
 * several per channel, are kept apart; the sending methods look them up and call them with a
 * made-up event from one fixed window.
 */
import type { ShellPage } from "../../../../shell/api/page.ts";
import type { RequestEvent, RequestHandler, RequestHub } from "../../../../shell/api/request-hub.ts";

/** A request hub for tests: `invoke` and `send` do what a window would. */
export class FakeRequestHub implements RequestHub {
  static readonly WINDOW_ID = 7;

  readonly #handlers = new Map<string, RequestHandler>();
  readonly #listeners = new Map<string, Set<RequestHandler>>();

  async invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    // In an async method this becomes a rejected promise, which is how a caller meets it.
    if (!handler) throw new Error(`Nothing answers ${channel}`);
    return handler(this.#event([]), ...args);
  }

  /** Gives the replies as pairs of channel and payload. */
  send(channel: string, ...args: unknown[]): [channel: string, payload: unknown][] {
    const replies: [string, unknown][] = [];
    // Listeners run synchronously, so what they reply at once is in the list when it is returned.
    for (const listener of this.#listeners.get(channel) ?? []) listener(this.#event(replies), ...args);
    return replies;
  }

  /** Gives the answer of a synchronous request. */
  sendSync(channel: string, ...args: unknown[]): unknown {
    const event = this.#event([]);
    // The listeners share one event, so the last to set `returnValue` decides the answer.
    for (const listener of this.#listeners.get(channel) ?? []) listener(event, ...args);
    return event.returnValue;
  }

  handle(channel: string, handler: RequestHandler): void {
    // Makes a test fail when a handler is registered again without removing the first.
    if (this.#handlers.has(channel)) throw new Error(`${channel} has a handler already`);
    this.#handlers.set(channel, handler);
  }

  removeHandler(channel: string): void {
    this.#handlers.delete(channel);
  }

  expectHandlers(): void {}

  on(channel: string, listener: RequestHandler): void {
    // Being a set, it holds a listener added twice only once.
    this.#listeners.set(channel, (this.#listeners.get(channel) ?? new Set()).add(listener));
  }

  once(channel: string, listener: RequestHandler): void {
    const wrapper: RequestHandler = (event, ...args) => {
      // Removed before the listener runs, so a message sent from within it does not reach it
      // again.
      this.removeListener(channel, wrapper);
      return listener(event, ...args);
    };
    this.on(channel, wrapper);
  }

  removeListener(channel: string, listener: RequestHandler): void {
    this.#listeners.get(channel)?.delete(listener);
  }

  removeAllListeners(channel?: string): void {
    if (channel === undefined) this.#listeners.clear();
    else this.#listeners.delete(channel);
  }

  #event(replies: [string, unknown][]): RequestEvent {
    return {
      sender: { id: FakeRequestHub.WINDOW_ID, page: {} as ShellPage },
      reply: (channel, payload) => replies.push([channel, payload]),
    };
  }
}
