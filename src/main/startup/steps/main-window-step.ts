/*
 * Finds or creates the main window, then connects it in a fixed order: window manager, event
 * manager and links, navigation, and at last the event and the terminal. The step may be run again
 * after a failure, so work that must not happen twice goes through a map of promises by name,
 * which lives as long as the step object. A failure on the way breaks off the run, except one of
 * the terminal, which is only logged.
 */
import { WindowEventType } from "../../../../shared/channels/window.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { EventManager } from "../../core/events/event-manager.ts";
import type { HandlerFamily } from "../../core/events/handler-family.ts";
import type { LogAttributes, NamedLogger } from "../../core/logging/named-logger.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ProtocolManager } from "../../window/links/protocol-manager.ts";
import type { WindowCreateOptions } from "../../window/window-create-options.ts";
import type { WindowManager } from "../../window/window-manager.ts";
import { ErrorSeverity } from "../pipeline/error-severity.ts";
import type { StartupContext } from "../pipeline/startup-context.ts";
import type { StartupStep, StartupStepConfig } from "../pipeline/startup-step.ts";

export interface MainWindowStepOptions extends WindowCreateOptions {
  readonly id: string;
  /** For the log. */
  readonly devInfo?: () => LogAttributes;
  /**
   * Comes before the loader if both are given. With neither, the step imports a handler itself.
   */
  readonly navigationHandler?: HandlerFamily;
  readonly navigationHandlerLoader?: () => Promise<HandlerFamily>;
}

/** Opens the main window and connects it with what works for it. */
export class MainWindowStep implements StartupStep {
  static readonly config: Partial<StartupStepConfig> = {
    displayName: "Creating main window",
    timeoutMs: 15_000,
    retryable: true,
    maxRetries: 1,
    severity: ErrorSeverity.FATAL,
    dependencies: ["services-initialization", "register-handlers"],
    weight: 3,
  };

  readonly id = "main-window";
  readonly #windowManager: WindowManager;
  readonly #eventManager: EventManager;
  readonly #protocolManager: ProtocolManager;
  readonly #logger: NamedLogger;
  readonly #options: MainWindowStepOptions;
  /**
   * Holds work that is under way or has succeeded, by name. Failed work is taken out again.
   */
  readonly #done = new Map<string, Promise<void>>();

  constructor(
    windowManager: WindowManager,
    eventManager: EventManager,
    protocolManager: ProtocolManager,
    logger: NamedLogger,
    options: MainWindowStepOptions,
  ) {
    this.#windowManager = windowManager;
    this.#eventManager = eventManager;
    this.#protocolManager = protocolManager;
    this.#logger = logger;
    this.#options = options;
  }

  /** The browser may take its time. */
  whenPossible(): Promise<void> {
    return getPlatformShell().whenOpen();
  }

  async run({ container }: StartupContext): Promise<void> {
    const { id, title, initialRoute, devInfo } = this.#options;
    this.#logger.info("MainWindowStep starting", { id, title, initialRoute });
    if (devInfo) this.#logger.info("Dev server URLs at window initialization", devInfo());
    this.#logger.info("MainWindowStep creating window", { initialRoute, configuredRoute: initialRoute });
    // The lookup comes first because an earlier attempt may have created the window and failed
    // later; creating at once would ask for a second one under the same id.
    const window =
      this.#windowManager.getWindow(id) ??
      (await this.#windowManager.createWindow(id, { id, title, initialRoute }));
    await this.#once("window manager", async () => {
      await this.#windowManager.initialize();
      this.#logger.info("WindowManager SubSystem initialized");
    });
    // Outside the map on purpose of repetition: each attempt hands over the window that it has
    // found itself.
    this.#eventManager.setWindow(window);
    this.#protocolManager.setWindow(window);
    await this.#once("links", async () => this.#protocolManager.setup());
    // Finding the handler is part of the remembered work, so a loader that fails is called again
    // on a retry.
    await this.#once("navigation", async () =>
      this.#eventManager.registerHandler(await this.#findNavigationHandler()),
    );
    // Reached only when all the work above has succeeded; an attempt that fails at the navigation
    // emits nothing.
    const event = { type: WindowEventType.WINDOW_CREATED, windowId: id, timestamp: Date.now() };
    this.#eventManager.emit(event);
    this.#tellTerminal(container);
    this.#logger.info("MainWindowStep complete");
  }

  /** A retry repeats only what has failed; the attempt before it may even be at work still. */
  #once(name: string, work: () => Promise<void>): Promise<void> {
    // The promise is stored before it settles, so an attempt that comes meanwhile waits for the
    // same work. If "links" succeeded and "navigation" failed, a retry gets the settled promise
    // for the first and calls the work anew for the second.
    const done = this.#done.get(name) ?? work();
    this.#done.set(name, done);
    // This is a side branch: the caller still receives the rejection through the returned promise,
    // and finds the entry gone by then.
    done.catch(() => this.#done.delete(name));
    return done;
  }

  async #findNavigationHandler(): Promise<HandlerFamily> {
    const { navigationHandler, navigationHandlerLoader } = this.#options;
    if (navigationHandler) return navigationHandler;
    if (navigationHandlerLoader) return navigationHandlerLoader();
    // Loaded only here, so that a handler from the options spares the import.
    const { WindowNavigationHandler } = await import("../../window/navigation/navigation-handler.ts");
    return WindowNavigationHandler;
  }

  /**
   * The window works without the terminal, so a missing binding is passed over and a failure
   * becomes a warning. Thrown on, it would fail a step whose severity is fatal.
   */
  #tellTerminal(container: StartupContext["container"]): void {
    if (!container.hasBinding(ServiceTokens.KestruneTerminalSubsystem)) return;
    try {
      container.resolve(ServiceTokens.KestruneTerminalSubsystem).setRendererReady();
      this.#logger.info("Terminal subsystem notified that renderer is ready");
    } catch (error) {
      const message = "Failed to notify terminal subsystem of renderer readiness";
      this.#logger.warn(message, { error: messageOf(error) });
    }
  }
}
