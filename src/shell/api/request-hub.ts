import type { ShellPage } from "./page.ts";

/** Who asks, and how to answer beside the return value. */
export interface RequestEvent {
  readonly sender: { readonly id: number; readonly page: ShellPage };
  /** Pushes a message back to the asking page only. */
  reply(channel: string, payload?: unknown): void;
  /** The answer of a synchronous request. */
  returnValue?: unknown;
}

// biome-ignore lint/suspicious/noExplicitAny: each channel's handler checks its own arguments.
export type RequestHandler = (event: RequestEvent, ...args: any[]) => unknown;

/** Named channels between the application's own pages and the main part. */
export interface RequestHub {
  /**
   * The one answering handler of a channel; a second registration throws. It may answer with anything that a message
   * can hold, or with an `EncodedAnswer`.
   */
  handle(channel: string, handler: RequestHandler): void;
  removeHandler(channel: string): void;
  /** Until this settles, requests that nobody answers yet wait instead of failing. */
  expectHandlers(until: Promise<unknown>): void;
  /** Listens to one-way messages (and synchronous requests, answered by `event.returnValue`). */
  on(channel: string, listener: RequestHandler): void;
  once(channel: string, listener: RequestHandler): void;
  removeListener(channel: string, listener: RequestHandler): void;
  removeAllListeners(channel?: string): void;
}
