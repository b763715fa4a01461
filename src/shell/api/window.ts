import type { Cancellable, Subscribe } from "./notice.ts";
import type { ShellPage } from "./page.ts";

export interface Bounds {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface PageOptions {
  /**
   * Which bridge the page gets: "application" is `window.kestrune` in the application's own pages only;
   * another text is the source of a small script of this window's own, given `{ request, send, on }`.
   */
  readonly bridgeScript?: string;
  readonly isolated?: boolean;
  readonly sandboxed?: boolean;
  readonly platformAccess?: false;
  readonly backgroundThrottling?: false;
  readonly devTools?: boolean;
}

/** Options that the platform can't fulfil (see README.md) have no effect. */
export interface WindowOptions {
  readonly title?: string;
  readonly x?: number;
  readonly y?: number;
  readonly width?: number;
  readonly height?: number;
  readonly center?: boolean;
  readonly minWidth?: number;
  readonly minHeight?: number;
  /** False keeps the window hidden until `show`. */
  readonly show?: boolean;
  readonly frame?: boolean;
  readonly transparent?: boolean;
  readonly backgroundColor?: string;
  readonly alwaysOnTop?: boolean;
  readonly skipTaskbar?: boolean;
  readonly resizable?: boolean;
  readonly modal?: boolean;
  readonly parent?: ShellWindow;
  /** False for the shell's own message boxes: they are in no list, and their end is in no notice. */
  readonly listed?: boolean;
  readonly page?: PageOptions;
}

export interface WindowNotices {
  /** Once, when the first page has painted. */
  "first-paint": undefined;
  move: undefined;
  resize: undefined;
  focus: undefined;
  blur: undefined;
  /** Bounds and zoom are still readable. */
  close: Cancellable;
  closed: undefined;
  /** The mouse's or keyboard's back or forward command. */
  command: Cancellable & { readonly command: "back" | "forward" };
}

export interface ShellWindow {
  readonly id: number;
  readonly page: ShellPage;
  show(): void;
  focus(): void;
  restore(): void;
  maximize(): void;
  setFullScreen(on: boolean): void;
  setTitle(title: string): void;
  /** Asks first: the close notice may cancel. */
  close(): void;
  /** Without a close notice. */
  destroy(): void;
  /** Forgets the listeners of `close`; those of `closed` stay. */
  dropCloseHandlers(): void;
  getBounds(): Bounds;
  /** The last ones while the window was neither maximised nor in full screen. */
  getNormalBounds(): Bounds;
  setBounds(bounds: Bounds): void;
  isVisible(): boolean;
  isMinimized(): boolean;
  /** Also while the window is minimised or in full screen, if it returns to that. */
  isMaximized(): boolean;
  isFullScreen(): boolean;
  isFocused(): boolean;
  isDestroyed(): boolean;
  readonly on: Subscribe<WindowNotices>;
}

export interface WindowsNotices {
  /** A listed window has closed; its own listeners have been told, and it is no longer in the list. */
  closed: { readonly window: ShellWindow };
  /** The user presses the key that quits applications, where the desktop has one. */
  "quit-wish": { readonly window: ShellWindow };
}

export interface ShellWindows {
  /** The window starts hidden; its page is blank until `page.load`. */
  create(options: WindowOptions): Promise<ShellWindow>;
  all(): readonly ShellWindow[];
  /** The focused window or, without one, the last that was. */
  focused(): ShellWindow | undefined;
  byId(id: number): ShellWindow | undefined;
  /**
   * Has open pages send what they would when they are closed, and settles once that is answered, as well as what those
   * closed just now have sent. A page that hangs can hold this up.
   */
  takeLastWords(): Promise<void>;
  readonly on: Subscribe<WindowsNotices>;
}
