/*
 * Joins a page and its place on the screen into one window, with the notices that the application
 * listens to. The page's reports lead to the first paint, to focus checks and to closing; calls
 * from the application go to the place or the page. There are two ways to the end: `destroy`
 * closes the target itself, and `hearOfEnd` follows a browser that has already closed it. Both
 * pass through `#end`, after which most calls do nothing.
 */
import { setTimeout } from "node:timers/promises";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import type { Bounds, ShellWindow, WindowNotices } from "../api/window.ts";
import { cancellable } from "../notices/cancellable.ts";
import { NoticeHub } from "../notices/notice-hub.ts";
import type { BrowserPage } from "./browser-page.ts";
import type { WindowPlace } from "./window-place.ts";

const FOCUS_ARRIVES_WITHIN_MS = 300;

export interface BrowserWindowOptions {
  readonly id: number;
  /** The browser's own id of the window. */
  readonly browserWindowId: number;
  readonly page: BrowserPage;
  readonly createPlace: (onChange: (change: "move" | "resize") => void) => WindowPlace;
  readonly showsItself: boolean;
  readonly logger: NamedLogger;
  /** Headless browsers tell nothing of focus. */
  readonly isHeadless: boolean;
  readonly closeTarget: () => void;
  /** Called before the window's own listeners hear of its end. */
  readonly onEnd: () => void;
  /** Called after them. */
  readonly onClosed: (window: BrowserWindow) => void;
}

export class BrowserWindow implements ShellWindow {
  readonly id: number;
  readonly browserWindowId: number;
  readonly page: BrowserPage;

  readonly #options: BrowserWindowOptions;
  readonly #notices: NoticeHub<WindowNotices>;
  readonly #place: WindowPlace;
  #hasPainted = false;
  #isFocused = false;
  #isClosing = false;
  #isDestroyed = false;

  constructor(options: BrowserWindowOptions) {
    this.#options = options;
    this.id = options.id;
    this.browserWindowId = options.browserWindowId;
    this.page = options.page;
    this.#notices = new NoticeHub(options.logger);
    // The hub is made first because the place may report a move or resize through this callback.
    this.#place = options.createPlace((change) => this.#notices.emit(change, undefined));
    const { reports } = options.page;
    reports.on("painted", () => this.#announceFirstPaint());
    reports.on("focus-changed", () => void this.#checkFocus());
    reports.on("command", ({ command }) => this.#notices.emit("command", cancellable({ command })));
    reports.on("close-wish", () => void this.#closeForUser());
  }

  get on(): ShellWindow["on"] {
    return this.#notices.on;
  }

  show(): void {
    if (this.#isDestroyed) return;
    // For a window that is already shown, showing means bringing it to the front.
    if (this.#place.isShown) {
      this.focus();
      return;
    }
    void this.#place.show().then(() => this.#stopPretending());
    this.#noteOwnFocus();
  }

  focus(): void {
    if (this.#isDestroyed) return;
    this.#place.focus();
    this.#noteOwnFocus();
  }

  restore(): void {
    if (!this.#isDestroyed) this.#place.restore();
  }

  maximize(): void {
    if (!this.#isDestroyed) this.#place.maximize();
  }

  setFullScreen(on: boolean): void {
    if (!this.#isDestroyed) this.#place.setFullScreen(on);
  }

  setTitle(title: string): void {
    // `JSON.stringify` makes the title a literal, so quotes in it can't end the script. A failure
    // is merely logged: the window works without the new title.
    this.page
      .run(`document.title = ${JSON.stringify(title)}`)
      .catch((error) => this.#options.logger.debug("A window kept its title", { error }));
  }

  close(): void {
    // `#isClosing` stops a "close" listener that itself calls `close` from starting the round
    // again.
    if (this.#isDestroyed || this.#isClosing) return;
    this.#isClosing = true;
    const notice = cancellable();
    this.#notices.emit("close", notice);
    this.#isClosing = false;
    // Read right after the emit, so a listener has to cancel synchronously; a cancel after an
    // `await` comes too late.
    if (!notice.cancelled) this.destroy();
  }

  destroy(): void {
    if (this.#isDestroyed) return;
    // Ends the window here before the target is closed. When the browser then reports the closing,
    // `hearOfEnd` finds `#isDestroyed` set and returns.
    this.#end();
    this.#options.closeTarget();
  }

  dropCloseHandlers(): void {
    // With no listener left to cancel, `close` goes straight on to `destroy`.
    this.#notices.drop("close");
  }

  getBounds(): Bounds {
    return this.#place.bounds;
  }

  getNormalBounds(): Bounds {
    return this.#place.normalBounds;
  }

  setBounds(bounds: Bounds): void {
    if (!this.#isDestroyed) this.#place.move(bounds);
  }

  isVisible(): boolean {
    return !this.#isDestroyed && this.#place.isShown && !this.isMinimized();
  }

  isMinimized(): boolean {
    return this.#place.state === "minimized";
  }

  isMaximized(): boolean {
    return this.#place.isMaximized;
  }

  isFullScreen(): boolean {
    return this.#place.state === "fullscreen";
  }

  isFocused(): boolean {
    return this.#isFocused;
  }

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  /** The browser has closed the window without asking, as it does when the page has crashed. */
  hearOfEnd(): void {
    if (this.#isDestroyed) return;
    // Listeners still get the notice they may rely on, but cancelling has no effect: the window is
    // already gone.
    this.#notices.emit("close", cancellable());
    this.#end();
  }

  noteFocus(isFocused: boolean): void {
    // Repeated reports of the same state are dropped, so several focus checks in a row give one
    // notice at most. A hidden window doesn't count as focused.
    if (isFocused === this.#isFocused || !this.#place.isShown || this.#isDestroyed) return;
    this.#isFocused = isFocused;
    // The hang watch runs while the window has the focus.
    if (isFocused) this.page.hangWatch.start();
    else this.page.hangWatch.stop();
    this.#notices.emit(isFocused ? "focus" : "blur", undefined);
  }

  // A page that stops pretending before it truly has the focus often never gets the keyboard.
  async #stopPretending(): Promise<void> {
    await setTimeout(FOCUS_ARRIVES_WITHIN_MS);
    // Fails only when the page is gone.
    await this.page.pretendFocus(false).catch(() => {});
    await this.#checkFocus();
  }

  #noteOwnFocus(): void {
    // No report of focus will come in a headless browser, so a window that is shown or focused
    // counts as focused at once.
    if (this.#options.isHeadless) this.noteFocus(true);
  }

  #announceFirstPaint(): void {
    if (this.#hasPainted || this.#isDestroyed) return;
    this.#hasPainted = true;
    // Announced before the window shows itself, so a listener can still act while it is hidden.
    this.#notices.emit("first-paint", undefined);
    if (this.#options.showsItself) this.show();
  }

  async #checkFocus(): Promise<void> {
    if (this.#options.isHeadless) return;
    // The focus may only have moved into a frame of the page. A page that is gone has none.
    this.noteFocus(await this.page.hasFocus().catch(() => false));
  }

  async #closeForUser(): Promise<void> {
    // A question of this window is still open.
    if (this.page.isInputBlocked) return;
    // Waits for the place to settle, because listeners of "close" may read the bounds, for
    // instance to store them.
    await this.#place.settle();
    this.close();
  }

  #end(): void {
    // Set before anything else, so that calls made by the listeners below find a destroyed window.
    // The focus is cleared without a "blur" notice.
    this.#isDestroyed = true;
    this.#isFocused = false;
    this.#place.stop();
    this.page.markDestroyed();
    this.#options.onEnd();
    this.#notices.emit("closed", undefined);
    this.#options.onClosed(this);
  }
}
