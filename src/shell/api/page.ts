import type { Cancellable, Subscribe } from "./notice.ts";

export interface LoadFailure {
  /** The browser's network error number, −6 for a missing file. */
  readonly code: number;
  readonly description: string;
  readonly url: string;
  readonly isMainFrame: boolean;
}

export interface OpenRequest {
  readonly url: string;
  readonly frameName: string;
  /** The page's own text, for example "width=400,popup". */
  readonly features: string;
}

export interface PageNotices {
  /** The page itself starts a navigation; never for `load`, reloads and steps through the history. */
  "will-navigate": Cancellable & { readonly url: string };
  /** Before the redirect's target is requested. */
  "will-redirect": Cancellable & { readonly url: string };
  /** The main frame shows another document, or the same one anew. Whatever the page had announced is void. */
  navigated: { readonly url: string };
  /** The page asked for a new window; the shell has already refused it. */
  "open-request": OpenRequest;
  "load-finished": undefined;
  "load-failed": LoadFailure;
  "zoom-changed": { readonly factor: number };
  crashed: undefined;
}

/** The document side of a window. */
export interface ShellPage {
  /** Resolves when loading has finished; rejects with a `LoadFailure`-shaped error. */
  load(url: string): Promise<void>;
  /** Reloads what the page shows. */
  reload(): Promise<void>;
  /** Pushes a message to the page's listeners of this channel, in order; throws when the page is destroyed. */
  send(channel: string, payload?: unknown): void;
  /** Evaluates a script in the page and answers its value. */
  run(script: string): Promise<unknown>;
  addStyle(css: string): Promise<void>;
  url(): string;
  getZoom(): number;
  setZoom(factor: number): void;
  canGoBack(): boolean;
  canGoForward(): boolean;
  goBack(): void;
  goForward(): void;
  isDestroyed(): boolean;
  isCrashed(): boolean;
  /** A PNG of what the page shows. */
  capture(): Promise<Uint8Array>;
  flushStorage(): Promise<void>;
  clearHttpCache(): Promise<void>;
  readonly on: Subscribe<PageNotices>;
}
