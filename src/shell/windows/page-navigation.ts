import type { CDPSession, Protocol } from "puppeteer-core";
import { fromPageAddress, PAGE_ORIGIN, toPageAddress } from "../../../shared/page-address.ts";
import type { PageNotices } from "../api/page.ts";
import { cancellable } from "../notices/cancellable.ts";
import type { NoticeHub } from "../notices/notice-hub.ts";
import { errorNameOf, LoadError } from "./load-error.ts";

/** Between a page's wish to navigate and the question whether the page may be left lie no more than moments. */
const QUESTION_FOLLOWS_WITHIN_MS = 1_000;

/** A load that the main part has asked for. */
interface OwnLoad {
  readonly url: string;
  loaderId?: string;
  readonly end: PromiseWithResolvers<void>;
}

export interface PageNavigationOptions {
  readonly session: CDPSession;
  readonly frameId: string;
  readonly notices: NoticeHub<PageNotices>;
  /** Awaited before the main part's own loads. */
  readonly prepare: (address: string) => Promise<void>;
}

/** Where one page goes: at the main part's wish, at its own with our leave, and back and forward. */
export class PageNavigation {
  readonly #session: CDPSession;
  readonly #frameId: string;
  readonly #notices: NoticeHub<PageNotices>;
  readonly #prepare: PageNavigationOptions["prepare"];
  readonly #childFrames = new Set<string>();
  #url = "about:blank";
  #ownLoad: OwnLoad | undefined;
  #started: Protocol.Page.FrameStartedNavigatingEvent | undefined;
  #shownLoaderId: string | undefined;
  #failure: { readonly loaderId: string | undefined; readonly error: LoadError } | undefined;
  #wish: { readonly url: string; readonly at: number } | undefined;
  #history: Protocol.Page.GetNavigationHistoryResponse = { currentIndex: 0, entries: [] };
  /** A new window's history begins with the blank page that it opened with. */
  #hasBlankEntry = true;

  constructor({ session, frameId, notices, prepare }: PageNavigationOptions) {
    this.#session = session;
    this.#frameId = frameId;
    this.#notices = notices;
    this.#prepare = prepare;
    session.on("Page.frameRequestedNavigation", (wish) => {
      if (wish.frameId === frameId) this.#wish = { url: wish.url, at: performance.now() };
    });
    session.on("Page.frameStartedNavigating", (start) => this.#start(start));
    session.on("Page.frameStoppedLoading", (stopped) => {
      if (stopped.frameId === frameId) this.#started = undefined;
    });
    session.on("Page.frameNavigated", ({ frame }) => this.#arrive(frame));
    session.on("Page.navigatedWithinDocument", (move) => {
      if (move.frameId === frameId) this.#url = fromPageAddress(move.url);
    });
    session.on("Page.loadEventFired", () => this.#finish());
    session.on("Page.frameAttached", (frame) => this.#childFrames.add(frame.frameId));
    session.on("Page.frameDetached", (frame) => this.#childFrames.delete(frame.frameId));
  }

  get url(): string {
    return this.#url;
  }

  /** Whether the question "may this page be left?" comes from a navigation and not from a closing window. */
  get isLeaving(): boolean {
    if (this.#started) return true;
    return this.#wish !== undefined && performance.now() - this.#wish.at < QUESTION_FOLLOWS_WITHIN_MS;
  }

  hasChildFrame(frameId: string): boolean {
    return this.#childFrames.has(frameId);
  }

  async load(url: string): Promise<void> {
    const address = new URL(toPageAddress(url)).href;
    const load = this.#begin(fromPageAddress(address));
    await this.#prepare(address);
    const { errorText, loaderId } = await this.#session.send("Page.navigate", { url: address });
    if (errorText === "net::ERR_ABORTED") {
      // Nothing else will load: the page stays as it was.
      load.end.reject(new LoadError("ERR_ABORTED", load.url));
    } else if (errorText && this.#failure?.error.description !== "ERR_FILE_NOT_FOUND") {
      // More exact than what was heard on the way.
      this.#failure = { loaderId, error: new LoadError(errorText.replace("net::", ""), load.url) };
    } else if (!loaderId) {
      load.end.resolve();
    }
    return load.end.promise;
  }

  async reload(): Promise<void> {
    const load = this.#begin(this.#url);
    await this.#session.send("Page.reload");
    return load.end.promise;
  }

  canGo(steps: -1 | 1): boolean {
    return this.#history.entries[this.#history.currentIndex + steps] !== undefined;
  }

  async go(steps: -1 | 1): Promise<void> {
    const entry = this.#history.entries[this.#history.currentIndex + steps];
    if (entry) await this.#session.send("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  /** To be called whenever the browser has recorded another address: that is later than the page's own events. */
  async refreshHistory(): Promise<void> {
    this.#history = await this.#session.send("Page.getNavigationHistory");
  }

  /** Whether the page may ask for its next document. */
  admits({ request, redirectedRequestId }: Protocol.Fetch.RequestPausedEvent): boolean {
    const notice = cancellable({ url: fromPageAddress(request.url + (request.urlFragment ?? "")) });
    if (redirectedRequestId) this.#notices.emit("will-redirect", notice);
    else if (this.#isPagesOwnWish()) this.#notices.emit("will-navigate", notice);
    if (notice.cancelled) this.#started = undefined;
    return !notice.cancelled;
  }

  /** Hears how the request for the page's next document went. */
  hearOutcome({ request, responseErrorReason, responseStatusCode }: Protocol.Fetch.RequestPausedEvent): void {
    const isMissing = responseStatusCode === 404 && request.url.startsWith(`${PAGE_ORIGIN}/`);
    const description = isMissing
      ? "ERR_FILE_NOT_FOUND"
      : responseErrorReason && errorNameOf(responseErrorReason);
    if (!description) return;
    const error = new LoadError(description, fromPageAddress(request.url));
    this.#failure = { loaderId: this.#started?.loaderId, error };
  }

  #begin(url: string): OwnLoad {
    this.#ownLoad?.end.reject(new LoadError("ERR_ABORTED", this.#ownLoad.url));
    const load: OwnLoad = { url, end: Promise.withResolvers() };
    load.end.promise.catch(() => {});
    this.#ownLoad = load;
    return load;
  }

  #start(start: Protocol.Page.FrameStartedNavigatingEvent): void {
    if (start.frameId !== this.#frameId || /sameDocument/i.test(start.navigationType)) return;
    this.#started = start;
    this.#failure = undefined;
    const isWishOfPage = start.url === this.#wish?.url;
    this.#wish = undefined;
    const load = this.#ownLoad;
    if (load && !load.loaderId && !isWishOfPage) load.loaderId = start.loaderId;
  }

  #isOwnLoad(): boolean {
    return this.#started !== undefined && this.#started.loaderId === this.#ownLoad?.loaderId;
  }

  #isPagesOwnWish(): boolean {
    const isRepeated = /^(?:reload|restore|history)/.test(this.#started?.navigationType ?? "");
    return !isRepeated && !this.#isOwnLoad();
  }

  #arrive(frame: Protocol.Page.Frame): void {
    if (frame.id !== this.#frameId) return;
    this.#started = undefined;
    this.#wish = undefined;
    this.#shownLoaderId = frame.loaderId;
    this.#childFrames.clear();
    this.#url = fromPageAddress(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ""));
    if (!frame.unreachableUrl) this.#notices.emit("navigated", { url: this.#url });
  }

  /** A document has loaded: the wished one, or the browser's own that tells of a failure. */
  #finish(): void {
    if (this.#hasBlankEntry) {
      this.#hasBlankEntry = false;
      // Fails only when the page is gone.
      this.#forgetHistory().catch(() => {});
    }
    const load = this.#ownLoad?.loaderId === this.#shownLoaderId ? this.#ownLoad : undefined;
    if (load) this.#ownLoad = undefined;
    if (this.#failure?.loaderId === this.#shownLoaderId) {
      load?.end.reject(this.#failure!.error);
      this.#notices.emit("load-failed", this.#failure!.error);
    } else {
      load?.end.resolve();
      this.#notices.emit("load-finished", undefined);
    }
  }

  async #forgetHistory(): Promise<void> {
    await this.#session.send("Page.resetNavigationHistory");
    await this.refreshHistory();
  }
}
