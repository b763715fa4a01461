/*
 * Plays a window and its page in memory: methods change plain fields and emit the notices that the
 * code under test listens to. Each window owns one page, and that page's `isGone` is the only mark
 * of destruction, read by both. Tests look at what was recorded, such as loaded addresses and sent
 * messages, or emit notices themselves.
 */
import type { PageNotices, ShellPage } from "../../../shell/api/page.ts";
import type { Bounds, ShellWindow, WindowNotices, WindowOptions } from "../../../shell/api/window.ts";
import { cancellable } from "../../../shell/notices/cancellable.ts";
import { NoticeHub } from "../../../shell/notices/notice-hub.ts";

/** A page for tests: it loads whatever it is told to, and `notices` plays the browser's part. */
export class FakePage implements ShellPage {
  readonly notices = new NoticeHub<PageNotices>();
  readonly loaded: string[] = [];
  readonly sent: { channel: string; payload: unknown }[] = [];
  /**
   * Needs `notices` to be declared above it, as fields are initialised in order.
   */
  readonly on = this.notices.on;
  zoom = 1;
  history: { back?: boolean; forward?: boolean } = {};
  isGone = false;

  async load(url: string): Promise<void> {
    this.loaded.push(url);
  }
  async reload(): Promise<void> {}
  send(channel: string, payload?: unknown): void {
    // Code that still sends after the window was closed fails its test here instead of passing
    // unnoticed.
    if (this.isGone) throw new Error("The page is destroyed.");
    this.sent.push({ channel, payload });
  }
  async run(): Promise<unknown> {
    return undefined;
  }
  async addStyle(): Promise<void> {}
  url(): string {
    return this.loaded.at(-1) ?? "about:blank";
  }
  getZoom(): number {
    return this.zoom;
  }
  setZoom(factor: number): void {
    this.zoom = factor;
    this.notices.emit("zoom-changed", { factor });
  }
  canGoBack(): boolean {
    return this.history.back ?? false;
  }
  canGoForward(): boolean {
    return this.history.forward ?? false;
  }
  goBack(): void {
    // Replaces the whole history, which is thus one step deep: after `{ back: true }` only going
    // forward is possible. The address that `url` answers stays the same.
    this.history = { forward: true };
  }
  goForward(): void {
    this.history = { back: true };
  }
  isDestroyed(): boolean {
    return this.isGone;
  }
  isCrashed(): boolean {
    return false;
  }
  async capture(): Promise<Uint8Array> {
    return new Uint8Array();
  }
  async flushStorage(): Promise<void> {}
  async clearHttpCache(): Promise<void> {}

  /** The page starts a navigation; true when it may go on. */
  wishFor(name: "will-navigate" | "will-redirect", url: string): boolean {
    // Listeners must cancel while the notice is being emitted, since the flag is read right after.
    // The address is not added to `loaded`.
    const notice = cancellable({ url });
    this.notices.emit(name, notice);
    return !notice.cancelled;
  }
}

export class FakeWindow implements ShellWindow {
  static #lastId = 0;

  /**
   * Counts on across all windows made from this module, so a test can't expect its first window to
   * have the id 1.
   */
  readonly id = ++FakeWindow.#lastId;
  readonly options: WindowOptions;
  readonly page = new FakePage();
  readonly notices = new NoticeHub<WindowNotices>();
  readonly on = this.notices.on;
  state: "hidden" | "normal" | "minimized" | "maximized" | "fullscreen" = "hidden";
  isShown = false;
  focusCount = 0;
  #bounds: Bounds;
  #normalBounds: Bounds;

  constructor(options: WindowOptions) {
    const { x = 0, y = 0, width = 800, height = 600 } = options;
    this.options = options;
    this.#bounds = { x, y, width, height };
    // Both may share one object, because `setBounds` replaces the reference and leaves the object
    // unchanged.
    this.#normalBounds = this.#bounds;
  }

  show(): void {
    this.isShown = true;
    // A window that was maximized while hidden stays maximized when shown.
    if (this.state === "hidden") this.state = "normal";
    this.notices.emit("focus", undefined);
  }
  focus(): void {
    this.focusCount += 1;
    this.notices.emit("focus", undefined);
  }
  restore(): void {
    this.state = "normal";
  }
  maximize(): void {
    this.state = "maximized";
  }
  setFullScreen(on: boolean): void {
    this.state = on ? "fullscreen" : "normal";
  }
  setTitle(): void {}
  close(): void {
    const notice = cancellable();
    this.notices.emit("close", notice);
    if (!notice.cancelled) this.destroy();
  }
  destroy(): void {
    // Keeps `closed` from being emitted twice. Unlike `close`, this asks no listener for consent.
    if (this.page.isGone) return;
    this.page.isGone = true;
    this.notices.emit("closed", undefined);
  }
  dropCloseHandlers(): void {
    this.notices.drop("close");
  }
  getBounds(): Bounds {
    return this.#bounds;
  }
  getNormalBounds(): Bounds {
    return this.#normalBounds;
  }
  /** As the desktop does it too, which gives a maximised window the bounds of its display. */
  setBounds(bounds: Bounds): void {
    this.#bounds = bounds;
    // The normal bounds rest in other states: a window of 800 by 600 that is maximized and then
    // set to 1920 by 1080 still answers 800 by 600 here.
    if (this.state === "hidden" || this.state === "normal") this.#normalBounds = bounds;
    this.notices.emit("resize", undefined);
  }
  isVisible(): boolean {
    return this.isShown;
  }
  isMinimized(): boolean {
    return this.state === "minimized";
  }
  isMaximized(): boolean {
    return this.state === "maximized";
  }
  isFullScreen(): boolean {
    return this.state === "fullscreen";
  }
  isFocused(): boolean {
    // Calls of `focus` show in `focusCount` instead.
    return false;
  }
  isDestroyed(): boolean {
    return this.page.isGone;
  }
}
