import {
  NavigationRendererChannel,
  type ResourceNavigation,
  type UrlNavigation,
} from "../../../../shared/channels/navigation.ts";
import type { ShellWindow } from "../../../shell/api/window.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { ListeningPages } from "./listening-pages.ts";
import { PRODUCT_SCHEME } from "./product-scheme.ts";

/** Takes the addresses that it can handle before the window hears of them. */
export interface LinkHandler {
  canHandle(url: string): boolean;
  handleNavigation(url: string): Promise<void>;
}

/** Brings the application's own links to the main window, wherever they come from. */
export class ProtocolManager {
  /** Hosts of links from before vaults had links of their own. */
  static readonly MCP_RESOURCE_TYPES: readonly string[] = ["block", "collection", "datastore", "datasource"];

  static #instance: ProtocolManager | undefined;

  readonly scheme = PRODUCT_SCHEME;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.handlers.protocol");
  readonly #listeningPages!: ListeningPages;
  #window: ShellWindow | undefined;
  #navigationHandler: LinkHandler | undefined;
  #stopHearingSystem: (() => void) | undefined;

  constructor() {
    // biome-ignore lint/correctness/noConstructorReturn: whoever constructs it again must reach the same window.
    if (ProtocolManager.#instance) return ProtocolManager.#instance;
    ProtocolManager.#instance = this;
    this.#listeningPages = new ListeningPages(getPlatformShell().requests);
    this.#logger.info("ProtocolManager instantiation");
  }

  static getInstance(): ProtocolManager {
    return ProtocolManager.#instance ?? DIContainer.getInstance().resolve(ServiceTokens.ProtocolManager);
  }

  /** To be called before the desktop shell is ready. */
  registerProtocol(scheme: string): void {
    try {
      getPlatformShell().application.registerSchemes([
        { scheme, secure: true, standard: true, fetch: true, stream: true },
      ]);
      this.#logger.info("Protocol privileges registered", { scheme });
    } catch (error) {
      this.#logger.error("Failed to register protocol privileges", { error, scheme });
      throw error;
    }
  }

  setWindow(window: ShellWindow): void {
    this.#window = window;
    this.#logger.debug("Window reference set for protocol manager");
  }

  setNavigationHandler(handler: LinkHandler): void {
    this.#navigationHandler = handler;
    this.#logger.debug("Navigation handler set");
  }

  /** To be called once the main window exists. A link that started the application arrives now. */
  setup(): void {
    this.#hearSystem();
    if (process.platform === "win32") this.#followCommandLine();
    this.#handleScheme();
    this.#logger.info("Protocol manager setup complete");
  }

  /** Routes one link. It is dropped while there is no main window. */
  async handleProtocolRequest(url: string): Promise<void> {
    const window = this.#findWindow();
    const navigationHandler = this.#navigationHandler;
    this.#logger.info("🔗 [ProtocolManager] handleProtocolRequest called", {
      url,
      hasWindow: window !== undefined,
      hasNavigationHandler: navigationHandler !== undefined,
    });
    try {
      const link = new URL(url);
      const { protocol, hostname, pathname } = link;
      this.#logger.info("🔗 [ProtocolManager] URL parsed", { protocol, hostname, pathname });
      if (navigationHandler?.canHandle(url)) {
        this.#logger.info("🔗 [ProtocolManager] Delegating to navigationHandler");
        await navigationHandler.handleNavigation(url);
      } else if (window) {
        await this.#listeningPages.whenListening(window.page);
        this.#route(link, url, window);
      } else {
        this.#logger.warn("🔗 [ProtocolManager] No window available for protocol navigation");
      }
    } catch (error) {
      this.#logger.error("🔗 [ProtocolManager] Failed to handle protocol URL", { url, error });
      throw error;
    }
  }

  cleanup(): void {
    this.#window = undefined;
    this.#navigationHandler = undefined;
    this.#logger.info("Protocol manager cleanup complete");
  }

  #hearSystem(): void {
    this.#logger.info("Setting up the operating system's URL handler");
    this.#stopHearingSystem?.();
    this.#stopHearingSystem = getPlatformShell().application.on("open-url", (notice) => {
      const { url } = notice;
      const window = this.#findWindow();
      this.#logger.info("URL received from the operating system", {
        url,
        hasWindow: window !== undefined,
        windowId: window?.id,
      });
      notice.cancel();
      this.#follow(url);
    });
  }

  #followCommandLine(): void {
    const url = process.argv.find((argument) => argument.startsWith(`${this.scheme}://`));
    if (!url) return;
    this.#logger.debug("Windows protocol URL found", { url });
    this.#follow(url);
  }

  /** Without the handler that also serves files, links that a page requests are followed all the same. */
  #handleScheme(): void {
    const { scheme } = this;
    const { schemes } = getPlatformShell();
    if (schemes.isHandled(scheme)) {
      this.#logger.info("🔗 [ProtocolManager] Protocol already handled, skipping registration", { scheme });
      return;
    }
    this.#logger.info("Registering the protocol handler", { scheme });
    try {
      schemes.handle(scheme, ({ url }) => {
        this.#logger.info("Protocol handler called", { url });
        this.#follow(url);
        return { status: 200 };
      });
      this.#logger.info("Protocol handler registered successfully");
    } catch (error) {
      this.#logger.error("Failed to register protocol handler", { error });
      throw error;
    }
  }

  /** Nobody waits for the link, and its failure is in the log. */
  #follow(url: string): void {
    this.handleProtocolRequest(url).catch(() => {});
  }

  #route({ hostname, pathname, searchParams }: URL, url: string, window: ShellWindow): void {
    const pathParts = pathname.split("/").filter((part) => part !== "");
    this.#logger.info("🔗 [ProtocolManager] Analyzing URI structure", { hostname, pathParts });
    if (hostname === "vault" && pathParts.length >= 2) {
      this.#showResource(url, window, "vault-scoped");
      this.#logger.debug("Vault-scoped MCP resource navigation handled", { url });
    } else if (ProtocolManager.MCP_RESOURCE_TYPES.includes(hostname)) {
      this.#showResource(url, window, "legacy", { resourceType: hostname });
      this.#logger.debug("MCP resource navigation handled", { url, resourceType: hostname });
    } else {
      const channel = NavigationRendererChannel.URL_NAVIGATION;
      const navigationData: UrlNavigation = {
        route: pathname,
        params: Object.fromEntries(searchParams),
        timestamp: Date.now(),
      };
      this.#logger.info("🔗 [ProtocolManager] Sending url-navigation (default)", { navigationData, channel });
      window.page.send(channel, navigationData);
      this.#logger.debug("Protocol navigation handled", { url, navigationData });
    }
  }

  #showResource(uri: string, window: ShellWindow, kind: string, details?: { resourceType: string }): void {
    const channel = NavigationRendererChannel.RESOURCE_NAVIGATION;
    this.#logger.info(`🔗 [ProtocolManager] Sending ${channel} (${kind})`, { uri, ...details, channel });
    window.page.send(channel, { uri } satisfies ResourceNavigation);
    if (window.isMinimized()) window.restore();
    window.focus();
  }

  /** The main window may have been closed and opened again since it was set. */
  #findWindow(): ShellWindow | undefined {
    return this.#window?.isDestroyed() ? globalThis.mainWindowGlobal : this.#window;
  }
}
