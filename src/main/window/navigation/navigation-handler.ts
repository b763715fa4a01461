/*
 * Watches the main window's page and decides where each address goes that it wants to open. Link
 * clicks, finished navigations and wishes for new windows run through #follow, which opens a child
 * window or lets #act choose by the address's category: end a sign-in, stay, or hand it to the
 * system. Redirects are only allowed or cancelled, and failed loads of the main document are
 * logged. The window is kept by its id and looked up anew for each use, so the handler outlives a
 * window that is closed and opened again.
 */
import {
  type NavigationError,
  NavigationIpcChannel,
  NavigationRendererChannel,
} from "../../../../shared/channels/navigation.ts";
import type { Cancellable } from "../../../shell/api/notice.ts";
import type { LoadFailure, OpenRequest } from "../../../shell/api/page.ts";
import type { ShellWindow } from "../../../shell/api/window.ts";
import { BaseIpcHandler } from "../../core/events/base-ipc-handler.ts";
import { type HandlerConfig, HandlerDomain, type HandlerMetadata } from "../../core/events/handler-family.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { messageOf } from "../../libs/message-of.ts";
import { getRunningOAuthService } from "../../services/oauth/running-oauth-service.ts";
import { ShellService } from "../../services/shell/shell-service.ts";
import { PRODUCT_SCHEME } from "../links/product-scheme.ts";
import type { LinkHandler } from "../links/protocol-manager.ts";
import { MAIN_WINDOW_NAME } from "../window-create-options.ts";
import { WindowManager } from "../window-manager.ts";
import { readNavigationSettings } from "./navigation-settings.ts";
import {
  categorizeUrl,
  type OAuthProvider,
  oauthProviderOf,
  toLoggedUrl,
  type UrlCategory,
} from "./url-category.ts";
import { parseWindowFeatures, type WindowFeatures } from "./window-features.ts";

/**
 * Written with the colon, as URL.protocol gives it. Addresses with another protocol, such as file:
 * or ftp:, are not handed to the system.
 */
const ALLOWED_PROTOCOLS = [`${PRODUCT_SCHEME}:`, "https:", "http:", "mailto:", "x-devonthink-item:"];

/** The browser's number for a file that isn't there. */
const FILE_NOT_FOUND = -6;

/** What a page said of the window that it wanted. */
interface PageRequest {
  readonly frameName: string;
  readonly features: WindowFeatures;
}

/** Keeps the main window on the application's page: every link that the user follows there goes elsewhere. */
class NavigationHandler extends BaseIpcHandler implements LinkHandler {
  static #instance: NavigationHandler | undefined;

  readonly #logger = OTelLoggerFactory.getLogger("kestrune.handlers.navigation");
  readonly #windowManager = WindowManager.getInstance();
  readonly #shellService = new ShellService();
  readonly #settings = readNavigationSettings();
  /**
   * Keeps a window from getting its listeners twice, which would open every link twice. Being
   * weak, it doesn't hold on to closed windows.
   */
  readonly #guardedWindows = new WeakSet<ShellWindow>();
  /**
   * Holds the id rather than the window, because a window that is opened again is a new object
   * under the same id.
   */
  #windowId: string;
  #isNavigating = false;

  constructor(config: HandlerConfig) {
    // May stand before super because it doesn't touch this. The private fields are set only once
    // super has returned, so the manager is first usable in the line after it.
    if (!config.window) throw new Error("NavigationHandler requires a window instance");
    super(config);
    // A window that the manager doesn't know is taken for the main one.
    this.#windowId = this.#windowManager.getWindowId(config.window) ?? MAIN_WINDOW_NAME;
  }

  static getMetadata(): HandlerMetadata {
    return { domain: HandlerDomain.NAVIGATION, dependencies: [HandlerDomain.SYSTEM], requiredServices: [] };
  }

  static getInstance(config: HandlerConfig): NavigationHandler {
    // The first call's config decides; later calls get the same handler whatever they pass.
    // createInstance makes a new one each time.
    NavigationHandler.#instance ??= new NavigationHandler(config);
    return NavigationHandler.#instance;
  }

  createInstance(config: HandlerConfig): NavigationHandler {
    return new NavigationHandler(config);
  }

  /**
   * Needs the window to be open already, since #findWindow throws when it isn't.
   */
  override registerHandlers(): void {
    this.#guard(this.#findWindow());
    // The main window may be closed and opened again.
    this.#windowManager.onWindowBuilt((name, window) => {
      // Child windows are built through the same manager but get no guard here, so links can be
      // followed inside them.
      if (name === this.#windowId) this.#guard(window);
    });
    const { requests } = getPlatformShell();
    // Removing first lets a repeated registration take the place of the earlier one.
    requests.removeHandler(NavigationIpcChannel.FEEDBACK_OPEN);
    requests.handle(NavigationIpcChannel.FEEDBACK_OPEN, () => this.#openFeedbackForm());
    requests.removeHandler(NavigationIpcChannel.HAS_FEEDBACK);
    requests.handle(NavigationIpcChannel.HAS_FEEDBACK, () => Boolean(this.#settings.feedbackUrl));
  }

  /** The guards live as long as their window. */
  override cleanup(): void {}

  /**
   * Changes which window is looked up from now on and sets no guards itself. An unknown window
   * leaves the id as it was.
   */
  setWindow(window: ShellWindow): void {
    this.#windowId = this.#windowManager.getWindowId(window) ?? this.#windowId;
    this.#logger.info(`Setting window ${this.#windowId}`);
  }

  canHandle(address: string): boolean {
    const category = categorizeUrl(address);
    // Says no to product links and external addresses and yes to every other category, sign-in
    // callbacks among them.
    return category !== "protocol" && category !== "external";
  }

  categorizeUrl(address: string): UrlCategory {
    return categorizeUrl(address);
  }

  isAllowedExternalUrl(address: string): boolean {
    // URL.parse gives null for text that is no address, where new URL would throw. The empty
    // string then matches nothing in the list.
    return ALLOWED_PROTOCOLS.includes(URL.parse(address)?.protocol ?? "");
  }

  isAllowedNavigation(address: string): boolean {
    return ["internal", "protocol"].includes(categorizeUrl(address));
  }

  shouldOpenInChildWindow(address: string): boolean {
    const url = URL.parse(address);
    if (!url || !isPageAddress(url)) return false;
    return (
      url.hostname === this.#settings.childWindowHost ||
      url.pathname.startsWith("/external-content") ||
      url.searchParams.has("popup")
    );
  }

  parseWindowFeatures(text?: string): WindowFeatures {
    return parseWindowFeatures(text);
  }

  /** Acts on an address that the window was sent to. Never fails. */
  handleNavigation(address: string, event?: Cancellable): Promise<void> {
    // Cancels at once, before any asynchronous work, so the page stays whatever becomes of the
    // address. A "navigated" notice passes no event, as there is nothing left to cancel.
    event?.cancel();
    return this.#follow(address);
  }

  /** Ends the sign-in that the provider sends the user back from. */
  async handleOAuthCallback(address: string, provider: OAuthProvider): Promise<void> {
    try {
      const { searchParams } = new URL(address);
      const code = searchParams.get("code");
      const state = searchParams.get("state");
      // Both values are needed before the service is asked. The messages name what is missing
      // without quoting the address, because they end up in the log.
      if (!code) throw new Error("Authorization code not found in callback URL");
      if (!state) throw new Error("State token not found in callback URL");
      const service = getRunningOAuthService();
      if (!service) throw new Error("OAuthService not initialized");
      const result = await service.handleCallback(provider, code, state);
      if (!result.success) throw new Error(result.error || "OAuth callback failed");
      this.#logger.info("OAuth callback handled successfully", {
        service: provider,
        provider: result.provider,
      });
    } catch (error) {
      this.#logger.error("OAuth callback failed", { provider, error });
      // Thrown again after logging, so that a caller who waits for the sign-in learns that it
      // failed.
      throw error;
    }
  }

  async handleLoadError(address: string, code: number): Promise<void> {
    // Other failures, such as a host that isn't found, end with the log entry that
    // #hearLoadFailure has written.
    if (code !== FILE_NOT_FOUND) return;
    try {
      // Throws when the window has been closed in the meantime. Its caller doesn't wait for the
      // promise, so the error must be caught here.
      this.#tellOfError({ type: "not-found", url: address });
    } catch (error) {
      this.#logger.error("The window could not be told of a missing page", { url: address, error });
    }
  }

  #guard(window: ShellWindow): void {
    if (this.#guardedWindows.has(window)) return;
    this.#guardedWindows.add(window);
    const { page } = window;
    this.#logger.info("Setting up navigation events");
    // The promise can be dropped here and below because #follow catches and logs whatever goes
    // wrong.
    page.on("navigated", ({ url }) => void this.handleNavigation(url));
    page.on("open-request", (request) => this.#hearOpenRequest(request));
    page.on("will-navigate", (notice) => void this.handleNavigation(notice.url, notice));
    page.on("will-redirect", (notice) => {
      const { url } = notice;
      if (oauthProviderOf(categorizeUrl(url)) || this.isAllowedNavigation(url)) return;
      notice.cancel();
      this.#logger.warn("Blocked redirect", { url: toLoggedUrl(url) });
    });
    page.on("load-failed", (failure) => this.#hearLoadFailure(failure));
  }

  #hearOpenRequest({ url, frameName, features }: OpenRequest): void {
    // The address may carry a sign-in code and state, so it is logged only through toLoggedUrl.
    this.#logger.info("Window open request", { url: toLoggedUrl(url), frameName, features });
    void this.#follow(url, { frameName, features: parseWindowFeatures(features) });
  }

  #hearLoadFailure({ url, code, description, isMainFrame }: LoadFailure): void {
    // A frame that fails to load leaves the page around it standing, so the page isn't told.
    if (!isMainFrame) return;
    this.#logger.error("Page load failed", { url: toLoggedUrl(url), code, description });
    void this.handleLoadError(url, code);
  }

  async #follow(address: string, request?: PageRequest): Promise<void> {
    try {
      if (this.shouldOpenInChildWindow(address)) {
        await this.#windowManager.createChildWindow(this.#findWindow(), address);
      } else {
        await this.#act(address, request);
      }
    } catch (error) {
      this.#logger.error("Navigation failed", { url: toLoggedUrl(address), error });
    }
  }

  async #act(address: string, request?: PageRequest): Promise<void> {
    const category = categorizeUrl(address);
    const provider = oauthProviderOf(category);
    if (provider) await this.#followOAuthRedirect(address, provider);
    else if (category === "internal") this.#followInternal(address, request);
    else if (category === "protocol") this.#leaveProductLink(address);
    else if (this.isAllowedExternalUrl(address)) await this.#shellService.openExternal(address);
  }

  async #followOAuthRedirect(address: string, provider: OAuthProvider): Promise<void> {
    // handleOAuthCallback throws for callers that wait. Nobody waits for a followed link, so the
    // error ends here.
    try {
      await this.handleOAuthCallback(address, provider);
    } catch (error) {
      this.#logger.error("OAuth navigation failed", { category: `oauth-${provider}`, error });
    }
  }

  /** There is nothing to load: the application's page stays, and the development server renews it itself. */
  #followInternal(url: string, request?: PageRequest): void {
    if (this.#isNavigating) {
      this.#logger.warn("Navigation already in progress, skipping", { url });
      return;
    }
    this.#isNavigating = true;
    try {
      this.#logger.info("Handling internal navigation -- not using hot reload", { url, ...request });
    } catch (error) {
      this.#logger.error("Internal navigation failed", { url, error });
      const message = "Failed to connect to development server. Please restart the application.";
      this.#tellOfError({ type: "connection-error", url, message });
    } finally {
      // Stands in finally so that a failure can't leave the flag set, which would make every later
      // internal navigation be skipped.
      this.#isNavigating = false;
    }
  }

  /** The protocol manager follows such links, wherever else they come from. */
  #leaveProductLink(url: string): void {
    if (!isLocalFile(new URL(url))) this.#logger.warn("Handling deep link not yet supported", { url });
  }

  async #openFeedbackForm(): Promise<{ success: boolean; error?: string }> {
    try {
      const { feedbackUrl } = this.#settings;
      // Looked up before the setting is checked, so a closed window is the reason given even when
      // no form is configured.
      const window = this.#findWindow();
      if (!feedbackUrl) throw new Error("No feedback form is configured");
      // Goes straight to the window manager, so the form's address needs none of the marks that
      // shouldOpenInChildWindow looks for.
      await this.#windowManager.createChildWindow(window, feedbackUrl);
      return { success: true };
    } catch (error) {
      this.#logger.error("Failed to send feedback", { error });
      return { success: false, error: messageOf(error) };
    }
  }

  #tellOfError(notice: NavigationError): void {
    this.#findWindow().page.send(NavigationRendererChannel.NAVIGATION_ERROR, notice);
  }

  /**
   * Throws instead of giving undefined, so each caller decides what a closed window means: #follow
   * logs it, and the feedback request answers with the message.
   */
  #findWindow(): ShellWindow {
    const window = this.#windowManager.getWindow(this.#windowId);
    if (window) return window;
    const message = `Window ${this.#windowId} not found`;
    this.#logger.error(message);
    throw new Error(message);
  }
}

export { NavigationHandler as WindowNavigationHandler };

/** Whether a window can show what lies there: a web page or a file of the application's own. */
function isPageAddress(url: URL): boolean {
  return ["http:", "https:"].includes(url.protocol) || isLocalFile(url);
}

/**
 * Compares the host as well as the scheme, because links to the product's content share the scheme
 * with its files.
 */
function isLocalFile({ protocol, hostname }: URL): boolean {
  return protocol === `${PRODUCT_SCHEME}:` && hostname === "local";
}
