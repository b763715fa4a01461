/*
 * Drives one page of the browser through its DevTools session and the helper extension. Commands
 * go out over the session, while events of the session, the guard's reports and the bridge's
 * requests come back in and leave through two hubs: `#notices` for users of the page, `reports`
 * for the window that holds it. Work that a dead page might leave unanswered runs through
 * `#orGone`, which a crash or `markDestroyed` rejects. `install` has to be finished before the
 * first load.
 */
import type { CDPSession, Protocol } from "puppeteer-core";
import { fromPageAddress } from "../../../shared/page-address.ts";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import type { LoadFailure, OpenRequest, PageNotices, ShellPage } from "../api/page.ts";
import { evaluate } from "../browser/evaluate.ts";
import type { HelperExtension } from "../browser/helper-extension.ts";
import { cancellable } from "../notices/cancellable.ts";
import { NoticeHub } from "../notices/notice-hub.ts";
import { CrashRecovery } from "./crash-recovery.ts";
import type { GuardReport } from "./guard-script.ts";
import { HangWatch } from "./hang-watch.ts";
import { PageBridge, type PageBridgeOptions } from "./page-bridge.ts";
import { PageGuard } from "./page-guard.ts";
import { PageNavigation } from "./page-navigation.ts";

const CAPTURE_TIMEOUT_MS = 10_000;

export interface BrowserPageOptions {
  readonly session: CDPSession;
  readonly frameId: string;
  readonly tabId: number;
  readonly helper: HelperExtension;
  readonly isHeadless: boolean;
  readonly logger: NamedLogger;
  /** Absent for a page without any bridge. */
  readonly bridge:
    | Omit<PageBridgeOptions, "session" | "frameId" | "sender" | "logger" | "onOpenRequest">
    | undefined;
  readonly windowId: number;
}

/** What the page's window needs to hear of. */
export interface PageReports {
  painted: undefined;
  "focus-changed": undefined;
  /** The user wants to quit the application. */
  "quit-wish": undefined;
  command: { readonly command: "back" | "forward" };
  /** The user closes the window; it is still open. */
  "close-wish": undefined;
}

export class BrowserPage implements ShellPage {
  readonly frameId: string;
  readonly navigation: PageNavigation;
  readonly hangWatch: HangWatch;
  readonly reports: NoticeHub<PageReports>;

  readonly #options: BrowserPageOptions;
  readonly #session: CDPSession;
  readonly #notices: NoticeHub<PageNotices>;
  readonly #bridge: PageBridge | undefined;
  /** Those who wait for an answer that a crashed page never gives. */
  readonly #waiting = new Set<(error: Error) => void>();
  readonly #crashRecovery: CrashRecovery;
  readonly #stopFollowingZoom: () => void;
  /**
   * Kept here so that `getZoom` can answer at once, and so that changes made by `setZoom` can be
   * told from the user's.
   */
  #zoom = 1;
  /**
   * A count instead of a flag, because several blocks may overlap.
   */
  #inputBlocks = 0;
  #isDestroyed = false;
  #isCrashed = false;
  /**
   * True from the opening of a JavaScript dialog until the browser tells that it is closed.
   */
  #hasOpenDialog = false;

  constructor(options: BrowserPageOptions) {
    const { session, frameId, tabId, helper, logger, bridge, windowId } = options;
    this.#options = options;
    this.#session = session;
    this.frameId = frameId;
    this.reports = new NoticeHub(logger);
    // Has to exist before the navigation below, which is handed this same hub and reports through
    // it.
    this.#notices = new NoticeHub(logger);
    this.#bridge =
      bridge &&
      new PageBridge({
        ...bridge,
        session,
        frameId,
        logger,
        sender: { id: windowId, page: this },
        onOpenRequest: (request) => this.#reportOpenRequest(request),
      });
    this.navigation = new PageNavigation({
      session,
      frameId,
      notices: this.#notices,
      // Without a bridge there is nothing to prepare, and the promise resolves with undefined.
      prepare: async (address) => this.#bridge?.prepare(address),
    });
    this.#crashRecovery = new CrashRecovery({ reload: () => this.reload(), logger });
    this.hangWatch = new HangWatch({
      session,
      // Reasons for silence that are no hang: the page has crashed, a dialog holds it up, or it is
      // being left.
      isExcused: () => this.#isCrashed || this.#hasOpenDialog || this.navigation.isLeaving,
      reopen: () => this.#reopen(),
      logger,
    });
    // The event covers the tabs of the whole browser, so others are filtered out by id. `setZoom`
    // stores its factor first, so its own echo is dropped here: after `setZoom(1.5)` an event with
    // 1.5 is silent, while a later 1.75 from the user is emitted.
    this.#stopFollowingZoom = helper.on("tabs.onZoomChange", (change) => {
      if (change.tabId !== tabId || change.newZoomFactor === this.#zoom) return;
      this.#zoom = change.newZoomFactor;
      this.#notices.emit("zoom-changed", { factor: this.#zoom });
    });
    this.#follow();
  }

  get on(): ShellPage["on"] {
    return this.#notices.on;
  }

  /** To be called once, before anything is loaded. */
  async install(): Promise<void> {
    const session = this.#session;
    // Without the first of these the scripts silently never run.
    await Promise.all([
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      session.send("Inspector.enable"),
      new PageGuard((report) => this.#hear(report), this.#options.logger).install(session),
      this.#bridge?.install(),
    ]);
  }

  load(url: string): Promise<void> {
    // Unlike `run`, this doesn't refuse a crashed page, since loading is the way out of a crash;
    // `#crashRecovery` depends on the same for `reload`.
    return this.#orGone(this.navigation.load(url));
  }

  reload(): Promise<void> {
    return this.#orGone(this.navigation.reload());
  }

  send(channel: string, payload?: unknown): void {
    if (this.#isDestroyed) throw new Error("The page is destroyed.");
    // For a page without a bridge the message is dropped silently.
    this.#bridge?.push(channel, payload);
  }

  async run(script: string): Promise<unknown> {
    // Checked up front: `#giveUpWaiting` has already run for this crash and would not reject work
    // that is added afterwards.
    if (this.#isCrashed) throw new Error("The page has crashed.");
    return this.#orGone(evaluate(this.#session, script));
  }

  async addStyle(css: string): Promise<void> {
    // The braces make a block, so `sheet` stays out of the page's global scope and a second call
    // doesn't declare it twice. `JSON.stringify` turns the text into a literal, whatever quotes or
    // line breaks it contains.
    await this.run(`{
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(${JSON.stringify(css)});
      document.adoptedStyleSheets.push(sheet);
    }`);
  }

  url(): string {
    return this.navigation.url;
  }

  getZoom(): number {
    return this.#zoom;
  }

  setZoom(factor: number): void {
    const { helper, tabId, logger } = this.#options;
    // Set before the call, so `getZoom` answers with the new factor at once. It isn't set back
    // when the call fails.
    this.#zoom = factor;
    helper
      .call((chrome, tab, zoom) => chrome.tabs.setZoom(tab, zoom), tabId, factor)
      .catch((error) => logger.warn("The page could not be zoomed", { factor, error }));
  }

  canGoBack(): boolean {
    return this.navigation.canGo(-1);
  }

  canGoForward(): boolean {
    return this.navigation.canGo(1);
  }

  goBack(): void {
    this.#go(-1);
  }

  goForward(): void {
    this.#go(1);
  }

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  isCrashed(): boolean {
    return this.#isCrashed;
  }

  async capture(): Promise<Uint8Array> {
    const { data } = await this.#orGone(
      // The browser never answers for a window that was not shown yet.
      this.#session.send("Page.captureScreenshot", { format: "png" }, { timeout: CAPTURE_TIMEOUT_MS }),
    );
    return Buffer.from(data, "base64");
  }

  /** The browser writes what pages have stored within seconds and when it ends; it can't be hurried. */
  async flushStorage(): Promise<void> {}

  async clearHttpCache(): Promise<void> {
    await this.#orGone(this.#session.send("Network.clearBrowserCache"));
  }

  hasFocus(): Promise<boolean> {
    return this.run("document.hasFocus()") as Promise<boolean>;
  }

  /** Makes a hidden page paint as if the user looked at it. */
  async pretendFocus(on: boolean): Promise<void> {
    await this.#session.send("Emulation.setFocusEmulationEnabled", { enabled: on });
  }

  async preferColors(scheme: "light" | "dark" | undefined): Promise<void> {
    const features = [{ name: "prefers-color-scheme", value: scheme ?? "" }];
    await this.#session.send("Emulation.setEmulatedMedia", { features });
  }

  get isInputBlocked(): boolean {
    return this.#inputBlocks > 0;
  }

  /** The user can't reach the page until the returned function is called. */
  blockInput(): () => void {
    // Two overlapping blocks take the count through 1, 2, 1, 0, and input comes back just at 0.
    // The returned function lowers the count at each call, so it has to be called exactly once.
    this.#countInputBlock(1);
    return () => this.#countInputBlock(-1);
  }

  /** The header that gives a document its bridge, if it may have one. */
  bridgeHeader(address: string): Protocol.Fetch.HeaderEntry | undefined {
    return this.#bridge?.admit(address);
  }

  reportFrameFailure(failure: LoadFailure): void {
    this.#notices.emit("load-failed", failure);
  }

  markDestroyed(): void {
    // The flag comes first: work that starts from now on is rejected in `#orGone`, and work that
    // is already waiting is rejected by the last line.
    this.#isDestroyed = true;
    this.#stopFollowingZoom();
    this.hangWatch.stop();
    this.#giveUpWaiting(new Error("The page is destroyed."));
  }

  #countInputBlock(change: 1 | -1): void {
    this.#inputBlocks += change;
    this.#session.send("Input.setIgnoreInputEvents", { ignore: this.#inputBlocks > 0 }).catch(() => {});
  }

  #follow(): void {
    const session = this.#session;
    session.on("Page.domContentEventFired", () => this.#allowCloseNotice());
    session.on("Page.javascriptDialogOpening", ({ type }) => this.#answerDialog(type));
    session.on("Page.javascriptDialogClosed", () => {
      this.#hasOpenDialog = false;
    });
    session.on("Inspector.targetCrashed", () => {
      // Set before anybody hears of the crash, so that listeners and rejected callers who ask
      // `isCrashed` get the right answer. Recovery comes last, when the old work has been given
      // up.
      this.#isCrashed = true;
      this.#giveUpWaiting(new Error("The page has crashed."));
      this.#notices.emit("crashed", undefined);
      this.#reopen();
    });
    session.on("Inspector.targetReloadedAfterCrash", () => {
      this.#isCrashed = false;
    });
  }

  #reopen(): void {
    // The browser has a page of its own in place of a crashed website, with a button to open it again.
    if (this.#bridge) this.#crashRecovery.recover();
  }

  // The browser asks before it closes a window only when the user has touched the page.
  #allowCloseNotice(): void {
    // The expression does nothing; the call is made for `userGesture`, which counts as the user's
    // touch. It is repeated for each document, as `#follow` calls this whenever the DOM is ready.
    this.#session.send("Runtime.evaluate", { expression: "0", userGesture: true }).catch(() => {});
  }

  #answerDialog(type: string): void {
    const answer = (accept: boolean) =>
      void this.#session.send("Page.handleJavaScriptDialog", { accept }).catch(() => {});
    this.#hasOpenDialog = true;
    // Ordinary dialogs are left to the user where there is a window to see them in. Headless, they
    // are dismissed, or the page would stand still.
    if (type !== "beforeunload") {
      // Nobody could.
      if (this.#options.isHeadless) answer(false);
      return;
    }
    const { isLeaving } = this.navigation;
    // A reload or another navigation that is under way is let through. Otherwise the question
    // comes from closing: it is refused, the window stays, and "close-wish" lets `BrowserWindow`
    // ask its own listeners first.
    answer(isLeaving);
    if (!isLeaving) this.reports.emit("close-wish", undefined);
  }

  #reportOpenRequest({ url, frameName, features }: OpenRequest): void {
    this.#notices.emit("open-request", { url: fromPageAddress(url), frameName, features });
  }

  #hear(report: GuardReport): void {
    switch (report.kind) {
      case "navigation":
        // The page works with addresses of its own form; listeners get the application's form.
        this.#notices.emit("will-navigate", cancellable({ url: fromPageAddress(report.url) }));
        break;
      case "open-request":
        this.#reportOpenRequest(report);
        break;
      case "command":
        this.reports.emit("command", report);
        break;
      default:
        // The remaining kinds carry no data, and their names serve as notice names. A new kind
        // without data needs a key of the same name in `PageReports`.
        this.reports.emit(report.kind, undefined);
    }
  }

  #go(steps: -1 | 1): void {
    this.navigation
      .go(steps)
      .catch((error) => this.#options.logger.warn("The page could not go through its history", { error }));
  }

  async #orGone<Result>(work: Promise<Result>): Promise<Result> {
    const { promise, resolve, reject } = Promise.withResolvers<Result>();
    // Rejected at once, yet `work` is still followed below, so its own failure doesn't become an
    // unhandled rejection.
    if (this.#isDestroyed) reject(new Error("The page is destroyed."));
    this.#waiting.add(reject);
    // The first to settle wins, be it the work or `#giveUpWaiting`; what comes later has no effect
    // on a settled promise.
    work.then(resolve, reject);
    try {
      return await promise;
    } finally {
      // Without this, finished work would pile up in the set for as long as the page lives.
      this.#waiting.delete(reject);
    }
  }

  #giveUpWaiting(error: Error): void {
    // The entries are removed by the `finally` of `#orGone`, which runs only after this loop, so
    // the set doesn't change while it is walked.
    for (const reject of this.#waiting) reject(error);
  }
}
