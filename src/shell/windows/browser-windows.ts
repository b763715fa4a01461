/*
 * Opens the application's windows as popups of a running browser and follows each one until it
 * ends. A window starts as a minimised blank popup, gets its page and its place side by side, and
 * is then registered under its browser target. That target is the key by which later browser
 * events find the window again. Puppeteer's session and targets serve the pages, while the helper
 * extension moves, creates and removes the browser's own windows. The listeners are set up in
 * open, which has to finish before anyone gets an instance.
 */
import { randomUUID } from "node:crypto";
import type { Target } from "puppeteer-core";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import type { Bounds, ShellWindow, ShellWindows, WindowOptions, WindowsNotices } from "../api/window.ts";
import type { BrowserProcess } from "../browser/browser-process.ts";
import type { HelperExtension } from "../browser/helper-extension.ts";
import type { OriginServer } from "../browser/origin-server.ts";
import { NoticeHub } from "../notices/notice-hub.ts";
import { readDisplays } from "../services/displays.ts";
import { BrowserPage, type BrowserPageOptions } from "./browser-page.ts";
import { BrowserWindow } from "./browser-window.ts";
import { watchDocumentRequests } from "./document-requests.ts";
import { LargeMessages } from "./large-messages.ts";
import { placeOnScreen } from "./place-on-screen.ts";
import type { Requests } from "./requests.ts";
import { UninvitedPages } from "./uninvited-pages.ts";
import { toRectangle, WindowPlace } from "./window-place.ts";

export interface BrowserWindowsOptions {
  readonly process: BrowserProcess;
  readonly helper: HelperExtension;
  readonly server: OriginServer;
  readonly requests: Requests;
  readonly logger: NamedLogger;
  /** Where a development server offers the application's pages, for example "http://localhost:5173". */
  readonly developmentOrigin?: string;
  /** A browser takes long for the first window of its life: it can begin before anybody knows what will be shown. */
  readonly preparesFirst?: boolean;
}

/**
 * One window under the names its users need: the target for puppeteer, the two ids for calls
 * through the extension.
 */
interface BlankWindow {
  readonly target: Target;
  readonly browserWindowId: number;
  readonly tabId: number;
}

type ColorScheme = "light" | "dark" | "system";

export class BrowserWindows implements ShellWindows {
  readonly #options: BrowserWindowsOptions;
  readonly #notices: NoticeHub<WindowsNotices>;
  readonly #largeMessages: LargeMessages;
  /**
   * Holds unlisted windows too, so themes and end events reach them; all() leaves them out.
   */
  readonly #windows = new Map<Target, BrowserWindow>();
  /**
   * Windows created with listed set to false. They take no part in the focus order, and their
   * closing is not announced.
   */
  readonly #unlisted = new Set<ShellWindow>();
  /** Of closed windows whose pages may still send something. */
  readonly #leaving = new Map<Target, PromiseWithResolvers<void>>();
  #firstBlank: Promise<BlankWindow> | undefined;
  #lastId = 0;
  /** The last focused window is the last one. */
  #focusOrder: readonly BrowserWindow[] = [];
  #colorScheme: ColorScheme = "system";

  private constructor(options: BrowserWindowsOptions) {
    this.#options = options;
    this.#notices = new NoticeHub(options.logger);
    this.#largeMessages = new LargeMessages(options.server);
  }

  static async open(options: BrowserWindowsOptions): Promise<BrowserWindows> {
    const windows = new BrowserWindows(options);
    // Begun before the wait below, so the browser works on the window while the listeners are
    // being set up.
    if (options.preparesFirst) windows.#prepareFirst();
    await windows.#watch();
    return windows;
  }

  get on(): ShellWindows["on"] {
    return this.#notices.on;
  }

  async create(options: WindowOptions): Promise<BrowserWindow> {
    const { helper, logger, process } = this.#options;
    const { target, browserWindowId, tabId } = await this.#takeBlank();
    // The application's own number, counted from 1 and separate from the browser's window id. A
    // creation that fails after this line leaves a gap: if 2 fails, the next window is 3.
    const id = ++this.#lastId;
    const [page, bounds] = await Promise.all([
      this.#openPage(target, { windowId: id, tabId, page: options.page }),
      this.#place(browserWindowId, options),
    ]).catch((error) => {
      // Without this a failed creation would leave a minimised popup behind, since nothing has
      // been registered yet that could close it.
      this.#remove(browserWindowId);
      throw error;
    });
    const window = new BrowserWindow({
      id,
      browserWindowId,
      page,
      logger,
      isHeadless: process.isHeadless,
      showsItself: options.show !== false,
      createPlace: (onChange) => new WindowPlace({ helper, browserWindowId, bounds, logger, onChange }),
      closeTarget: () => {
        // Noted before the close is sent, because the handler of "targetdestroyed" resolves and
        // removes this entry, and takeLastWords waits for it.
        this.#leaving.set(target, Promise.withResolvers());
        process.session.send("Target.closeTarget", { targetId: page.frameId }).catch(() => {});
      },
      onEnd: () => this.#forget(target),
      onClosed: (closed) => this.#announceClosed(closed),
    });
    this.#register(target, window, options);
    if (options.title) window.setTitle(options.title);
    return window;
  }

  all(): readonly BrowserWindow[] {
    return [...this.#windows.values()].filter((window) => !this.#unlisted.has(window));
  }

  focused(): BrowserWindow | undefined {
    // Undefined as long as no listed window has had the focus, or once those that had it are gone.
    return this.#focusOrder.at(-1);
  }

  byId(id: number): BrowserWindow | undefined {
    return this.all().find((window) => window.id === id);
  }

  async takeLastWords(): Promise<void> {
    const { requests } = this.#options;
    // Taken before the pages are told, to tell requests that were already waiting from those the
    // farewell causes.
    const earlier = requests.listUnanswered();
    const saying = this.all().map(({ page }) => page.run(`dispatchEvent(new Event("pagehide"))`));
    const leaving = [...this.#leaving.values()].map(({ promise }) => promise);
    await Promise.allSettled([...leaving, ...saying]);
    // Waits only for what is new: with A unanswered before and A and B now, B alone is awaited. An
    // old request that never ends can't hold this up.
    await Promise.allSettled(requests.listUnanswered().filter((each) => !earlier.includes(each)));
  }

  /** What pages see as the user's preference. */
  setTheme(scheme: ColorScheme): void {
    // Stored first, because #applyTheme reads the field, and so do pages opened later.
    this.#colorScheme = scheme;
    for (const { page } of this.#windows.values()) {
      this.#applyTheme(page).catch((error) => this.#options.logger.warn("A page kept its theme", { error }));
    }
  }

  async #watch(): Promise<void> {
    const { helper, process } = this.#options;
    // Fires for every target of the browser, hence the optional calls: one that belongs to no
    // window here passes without effect.
    process.browser.on("targetdestroyed", (target) => {
      this.#windows.get(target)?.hearOfEnd();
      this.#leaving.get(target)?.resolve();
      this.#leaving.delete(target);
    });
    process.browser.on("targetchanged", (target) => {
      // Fails only when the page is gone.
      this.#windows
        .get(target)
        ?.page.navigation.refreshHistory()
        .catch(() => {});
    });
    process.onLost(() => {
      for (const window of Array.from(this.#windows.values())) window.hearOfEnd();
    });
    // A function instead of a list, so that windows created after this point are found as well.
    const pages = () => [...this.#windows.values()].map(({ page }) => page);
    const uninvited = await UninvitedPages.watch(process.session, async (frameId) => {
      const page = pages().find((each) => each.frameId === frameId || each.navigation.hasChildFrame(frameId));
      // A page that is gone waits for nothing.
      await page?.run("0").catch(() => {});
    });
    // All of ours are popups: this one came from a link or key that slipped through a page's guard.
    helper.on("windows.onCreated", ({ id, type }) => {
      if (type === "normal" && !uninvited.areAny) this.#remove(id);
    });
    await watchDocumentRequests(process.session, pages, uninvited);
  }

  #prepareFirst(): void {
    this.#firstBlank = this.#openBlank();
    // Whoever creates the window hears of it.
    this.#firstBlank.catch(() => {});
  }

  /**
   * The prepared window is handed out once. The field is cleared without an await in between, so
   * two simultaneous calls of create can't get the same one. If preparing failed, the first create
   * fails with it and the next opens afresh.
   */
  #takeBlank(): Promise<BlankWindow> {
    const opening = this.#firstBlank ?? this.#openBlank();
    this.#firstBlank = undefined;
    return opening;
  }

  async #place(browserWindowId: number, options: WindowOptions): Promise<Bounds> {
    const { helper } = this.#options;
    const bounds = placeOnScreen(options, await readDisplays(helper));
    await helper.call(
      (chrome, id, rectangle) => chrome.windows.update(id, rectangle),
      browserWindowId,
      toRectangle(bounds),
    );
    return bounds;
  }

  /** A minimised window: nobody sees it before its page has painted. Created with bounds it would be visible at once. */
  async #openBlank(): Promise<BlankWindow> {
    const { helper, process } = this.#options;
    // The random fragment makes the address unique, so blanks that are opened at the same time
    // can't be mistaken for each other.
    const blank = `about:blank#${randomUUID()}`;
    const { id, tabs } = await helper.call(
      (chrome, url) => chrome.windows.create({ type: "popup", url, state: "minimized" }),
      blank,
    );
    const isOurs = (target: Target) => target.type() === "page" && target.url() === blank;
    // Targets that exist already are looked at too, so it doesn't matter whether the page appeared
    // before the call above returned.
    const target = await process.browser.waitForTarget(isOurs);
    return { target, browserWindowId: id, tabId: tabs![0]!.id };
  }

  #remove(browserWindowId: number): void {
    // It may be gone already.
    this.#options.helper.call((chrome, id) => chrome.windows.remove(id), browserWindowId).catch(() => {});
  }

  async #openPage(
    target: Target,
    {
      windowId,
      tabId,
      page: options = {},
    }: Pick<BrowserPageOptions, "windowId" | "tabId"> & Pick<WindowOptions, "page">,
  ): Promise<BrowserPage> {
    const { helper, logger, process } = this.#options;
    const session = await target.createCDPSession();
    // For a page the target's id is also the id of its main frame, which is why it can serve later
    // both to match frames and to close the target.
    const { targetInfo } = await session.send("Target.getTargetInfo");
    const page = new BrowserPage({
      session,
      frameId: targetInfo.targetId,
      tabId,
      helper,
      isHeadless: process.isHeadless,
      logger,
      windowId,
      bridge: this.#bridgeFor(options.bridgeScript),
    });
    await Promise.all([page.install(), page.pretendFocus(true), this.#applyTheme(page)]);
    return page;
  }

  /**
   * No script means no bridge. "application" gives a bridge without a script of its own, and any
   * other text is itself passed on as that script.
   */
  #bridgeFor(script: string | undefined): BrowserPageOptions["bridge"] {
    if (script === undefined) return undefined;
    const { requests, server, developmentOrigin } = this.#options;
    return {
      requests,
      largeMessages: this.#largeMessages,
      ownScript: script === "application" ? undefined : script,
      isOwnPage: (address) =>
        server.isOwnPage(address) ||
        (developmentOrigin !== undefined && URL.parse(address)?.origin === developmentOrigin),
    };
  }

  #register(target: Target, window: BrowserWindow, { listed, modal, parent }: WindowOptions): void {
    this.#windows.set(target, window);
    window.page.reports.on("quit-wish", () => this.#notices.emit("quit-wish", { window }));
    if (listed === false) this.#unlisted.add(window);
    else window.on("focus", () => this.#noteFocused(window));
    // Modal has an effect only together with a parent of this class.
    if (modal && parent instanceof BrowserWindow) this.#keepInFront(window, parent);
  }

  /** The parent can't be used, and brings the window forward instead of itself. */
  #keepInFront(window: BrowserWindow, parent: BrowserWindow): void {
    // Input is blocked right now; what the call returns is run when the window closes.
    window.on("closed", parent.page.blockInput());
    const stopFollowing = this.#options.helper.on("windows.onFocusChanged", (focusedId) => {
      if (focusedId === parent.browserWindowId) window.focus();
    });
    window.on("closed", stopFollowing);
  }

  /**
   * The window moves to the end without appearing twice: A, B, C becomes B, C, A when A gets the
   * focus, and B and C are told they lost it.
   */
  #noteFocused(window: BrowserWindow): void {
    const others = this.#focusOrder.filter((each) => each !== window);
    this.#focusOrder = [...others, window];
    for (const other of others) other.noteFocus(false);
  }

  #forget(target: Target): void {
    // Looked up before the deletion, as the focus order holds windows and not targets.
    const window = this.#windows.get(target);
    this.#windows.delete(target);
    this.#focusOrder = this.#focusOrder.filter((each) => each !== window);
  }

  #announceClosed(window: BrowserWindow): void {
    // delete tells whether the window was unlisted, so one call both cleans up and decides about
    // the notice.
    if (!this.#unlisted.delete(window)) this.#notices.emit("closed", { window });
  }

  async #applyTheme(page: BrowserPage): Promise<void> {
    await page.preferColors(this.#colorScheme === "system" ? undefined : this.#colorScheme);
  }
}
