/*
 * Subscribes to the application's notices and turns them into global events, window actions and
 * one orderly shutdown. A quit by key or by closing the last window may first meet the question
 * about unfinished work. The quit request that follows is cancelled while the shutdown barrier
 * stops the services, and a new quit, or a held quit intent, is issued once the barrier is
 * complete. The quitting flag is never set back: from then on nobody is asked again. If the
 * shutdown fails, the process ends with exit code 1 instead.
 */
import { AppGlobalEvent } from "../../../../shared/channels/app-global.ts";
import { WindowEventType } from "../../../../shared/channels/window.ts";
import type { ApplicationNotices } from "../../../shell/api/application.ts";
import type { Cancellable } from "../../../shell/api/notice.ts";
import type { ShellWindow } from "../../../shell/api/window.ts";
import { cancellable } from "../../../shell/notices/cancellable.ts";
import { DIContainer, Injectable } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { EventManager } from "../../core/events/event-manager.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { messageOf } from "../../libs/message-of.ts";
import { PRODUCT_SCHEME } from "../../window/links/product-scheme.ts";
import { MAIN_WINDOW_NAME } from "../../window/window-create-options.ts";
import type { WindowManager } from "../../window/window-manager.ts";
import { closeLogs } from "./close-logs.ts";
import { closeWindowsAndQuit } from "./close-windows-and-quit.ts";
import { getQuitIntent } from "./quit-intent.ts";
import { isEndAgreed, QuitQuestion } from "./quit-question.ts";
import { getRuntimeShutdownBarrier } from "./runtime-shutdown-barrier.ts";

/**
 * On macOS an application lives on without windows, so closing the last one there neither asks nor
 * quits.
 */
const QUITS_WITHOUT_WINDOWS = process.platform !== "darwin";

/** Turns the desktop's notices into the application's life: its start, its return to the front, its end. */
export class AppLifecycleHandler {
  static #instance: AppLifecycleHandler | undefined;

  readonly #logger = OTelLoggerFactory.getLogger("kestrune.lifecycle");
  readonly #application = getPlatformShell().application;
  readonly #eventManager: EventManager;
  readonly #windowManager: WindowManager;
  readonly #quitQuestion = new QuitQuestion();
  #isQuitting = false;
  #isStartupComplete = false;

  /**
   * A later construction gets the first object back, with the managers that the first was given.
   * The arguments of the later call end up on an object that is then dropped.
   */
  constructor(eventManager: EventManager, windowManager: WindowManager) {
    this.#eventManager = eventManager;
    this.#windowManager = windowManager;
    // biome-ignore lint/correctness/noConstructorReturn: a second one would quit the application a second time.
    if (AppLifecycleHandler.#instance) return AppLifecycleHandler.#instance;
    AppLifecycleHandler.#instance = this;
  }

  static getInstance(): AppLifecycleHandler {
    return (
      AppLifecycleHandler.#instance ?? DIContainer.getInstance().resolve(ServiceTokens.AppLifecycleHandler)
    );
  }

  /**
   * Call it once, since each call registers its listeners anew. Windows get their close listener
   * as they are built, so this has to run before the first window is.
   */
  initialize(): void {
    const application = this.#application;
    // The platform may have become ready before this call. Waiting for the notice could then last
    // forever, so the start runs at once.
    if (application.isReady()) this.#handleReady();
    else application.on("ready", () => this.#handleReady());
    application.on("activation", () => void this.#handleActivate());
    this.#windowManager.onWindowBuilt((_name, window) => {
      window.on("close", (notice) => this.#handleWindowClose(window, notice));
    });
    application.on("last-window-closed", () => this.#handleWindowAllClosed());
    application.on("quit-wish", (wish) => this.#handleQuitWish(wish));
    application.on("quit-request", (notice) => this.#handleBeforeQuit(notice));
    application.on("quit-pending", (notice) => this.#handleWillQuit(notice));
    application.on("final-quit", () => this.#eventManager.emitGlobal(AppGlobalEvent.APP_QUIT));
    application.on("another-instance", (launch) => this.#handleSecondInstance(launch.arguments));
    this.#logger.info("App lifecycle handler setup complete");
  }

  /** Whether a quit has been held back to stop everything first. */
  isQuitting(): boolean {
    return this.#isQuitting;
  }

  /** As the key that quits applications does, with a question if that would cut off work. */
  quit(): void {
    // Without a focused window nothing is asked and the quit goes straight through. With one, a
    // cancelled wish means that the question is open, and agreeing to it calls quit() on the
    // application from there.
    const window = this.#windowManager.getFocusedWindow();
    const wish = window && cancellable({ window });
    if (wish) this.#handleQuitWish(wish);
    if (!wish?.cancelled) this.#application.quit();
  }

  /** For whoever is about to do what the application has to end for. */
  isQuitAgreed(): Promise<boolean> {
    return isEndAgreed("quit", this.#windowManager.getFocusedWindow() ?? undefined);
  }

  /** From now on activation may create windows. */
  markStartupComplete(): void {
    this.#isStartupComplete = true;
    this.#logger.info("Startup marked as complete");
  }

  /** Brings a link to where it leads. */
  async handleDeepLink(url: string): Promise<void> {
    this.#logger.info("🔗 [AppLifecycle] Processing deep link", { url });
    const protocolManager = DIContainer.getInstance().resolve(ServiceTokens.ProtocolManager);
    this.#logger.info("🔗 [AppLifecycle] Routing deep link through ProtocolManager");
    // The event goes out only after the protocol manager is done. If that rejects, no event is
    // sent and the caller gets the rejection.
    await protocolManager.handleProtocolRequest(url);
    const event = {
      type: WindowEventType.DEEP_LINK_RECEIVED,
      windowId: MAIN_WINDOW_NAME,
      timestamp: Date.now(),
      data: { url },
    };
    this.#eventManager.emit(event);
    this.#logger.info("🔗 [AppLifecycle] Deep link processing complete");
  }

  cleanup(): void {
    this.#eventManager.cleanup();
    // Nobody waits for this: the method returns while the windows may still be cleaning up, and a
    // failure is only logged.
    this.#windowManager.cleanup().catch((error: unknown) => {
      this.#logger.error("The window manager could not be cleaned up", { error });
    });
    this.#logger.info("AppLifecycleHandler cleanup complete");
  }

  #handleReady(): void {
    this.#eventManager.emitGlobal(AppGlobalEvent.INITIALIZE_CORE);
  }

  async #handleActivate(): Promise<void> {
    this.#eventManager.emitGlobal(AppGlobalEvent.APP_ACTIVATED);
    if (!this.#isStartupComplete) {
      // The start opens the main window itself: there would be two.
      this.#logger.debug("Activate event ignored during startup");
      return;
    }
    // The caller discards the promise, so both attempts catch their own failure. After the second
    // one the application runs on without its main window until the next activation.
    try {
      await this.#windowManager.getOrCreateWindow(MAIN_WINDOW_NAME);
    } catch (failure) {
      this.#logger.error("Failed to restore main window on activate, retrying once", {
        error: messageOf(failure),
      });
      try {
        await this.#windowManager.getOrCreateWindow(MAIN_WINDOW_NAME);
      } catch (error) {
        this.#logger.error("Retry also failed to restore main window on activate", {
          error: messageOf(error),
        });
      }
    }
  }

  #handleWindowClose(window: ShellWindow, notice: Cancellable): void {
    // With windows A and B open, closing A gives false, because B differs from A, and A closes
    // unasked. With only A left it gives true, and so does an empty list.
    const isLast = [...this.#windowManager.getAllWindows().values()].every((each) => each === window);
    if (!isLast || !QUITS_WITHOUT_WINDOWS || this.#isQuitting) return;
    // Once the user agrees, close() runs while the question still counts as agreed, so the notice
    // it raises passes here without being held back again.
    this.#quitQuestion.holdBack(window, notice, () => window.close());
  }

  #handleQuitWish(wish: ApplicationNotices["quit-wish"]): void {
    if (!this.#isQuitting) this.#quitQuestion.holdBack(wish.window, wish, () => this.#application.quit());
  }

  #handleWindowAllClosed(): void {
    this.#eventManager.emitGlobal(AppGlobalEvent.WINDOWS_CLOSED);
    if (QUITS_WITHOUT_WINDOWS) this.#application.quit();
  }

  #handleBeforeQuit(notice: Cancellable): void {
    if (getRuntimeShutdownBarrier().isComplete()) {
      this.#logger.info("Everything has stopped; the application quits");
      return;
    }
    // Services stop asynchronously, so this quit can't wait for them. It is called off, and the
    // one issued after the shutdown passes at the check above.
    notice.cancel();
    // Further requests during the shutdown are swallowed, as the run already under way quits at
    // its end.
    if (this.#isQuitting) {
      this.#logger.info("The application is already shutting down");
      return;
    }
    this.#prepareForQuit();
    void this.#runGracefulShutdownAndResume("quit-request");
  }

  #handleWillQuit(notice: Cancellable): void {
    // Sent before the check, so listeners hear it for a quit that is cancelled next as well as for
    // the one that goes through.
    this.#eventManager.emitGlobal(AppGlobalEvent.CLEANUP_START);
    if (getRuntimeShutdownBarrier().isComplete()) return;
    notice.cancel();
    if (!this.#isQuitting) this.#prepareForQuit();
    // If a shutdown is already running, the barrier hands back that same run and stops nothing
    // twice.
    void this.#runGracefulShutdownAndResume("quit-pending");
  }

  #prepareForQuit(): void {
    // Set before anything else, so that windows closing from here on raise no question and a
    // second quit request starts no second shutdown.
    this.#isQuitting = true;
    this.#application.refuseLaunches();
    // Saving the windows and flushing the imports each have their own try: a failure in one
    // neither skips the other nor stops the quit.
    try {
      this.#windowManager.persistAllWindowStates();
      this.#logger.info("Window states persisted before quit");
    } catch (error) {
      this.#logger.error("Failed to persist window states", { error: messageOf(error) });
    }
    try {
      const container = DIContainer.getInstance();
      // Where imports were never bound there is nothing to flush. It has to happen here, ahead of
      // the barrier, which shuts the same subsystem down.
      if (container.hasBinding(ServiceTokens.ImportV2Subsystem)) {
        container.resolve(ServiceTokens.ImportV2Subsystem).flushSuspendedOnQuit();
      }
    } catch (error) {
      this.#logger.error("Failed to flush suspended imports before quit", { error });
    }
    this.#eventManager.emitGlobal(AppGlobalEvent.APP_QUITTING);
  }

  async #runGracefulShutdownAndResume(reason: string): Promise<void> {
    try {
      // Rejects when a working service did not come to rest or the databases failed to close. The
      // barrier is then not complete, so an ordinary quit would be cancelled again; hence the hard
      // exit below, after the logs are closed.
      await getRuntimeShutdownBarrier().run(reason);
      this.#resumeQuitIntent();
    } catch (error) {
      this.#logger.error(`Error during quit sequence: ${messageOf(error)}`, {
        errorStack: error instanceof Error ? error.stack : undefined,
      });
      await closeLogs();
      this.#application.exit(1);
    }
  }

  #resumeQuitIntent(): void {
    const intent = getQuitIntent();
    // An intent ends the application in its own way, so the usual closing of windows is left out.
    if (intent) {
      this.#logger.info("Resuming post-shutdown quit intent", { kind: intent.kind });
      intent.resume();
      return;
    }
    closeWindowsAndQuit(this.#windowManager);
  }

  #handleSecondInstance(argv: readonly string[]): void {
    this.#logger.info("🔗 [AppLifecycle] Second instance detected", { argv });
    // Only the first argument that starts with the scheme counts; any further links are ignored.
    const url = argv.find((argument) => argument.startsWith(`${PRODUCT_SCHEME}://`));
    if (url) {
      this.#logger.info("🔗 [AppLifecycle] Second instance deep link detected", { url });
      // The protocol manager has logged a failure.
      this.handleDeepLink(url).catch(() => {});
    } else {
      this.#logger.info("🔗 [AppLifecycle] Second instance without deep link");
    }
    // Runs without waiting for the link, so the window comes forward even if the link fails.
    const window = this.#windowManager.getFocusedWindow();
    if (!window) {
      this.#logger.info("🔗 [AppLifecycle] No window to focus on second instance");
      return;
    }
    this.#logger.info("🔗 [AppLifecycle] Focusing existing window");
    // A minimized window is restored first, so that the focus goes to something visible.
    if (window.isMinimized()) window.restore();
    window.focus();
  }
}

Injectable(ServiceTokens.EventManager, ServiceTokens.WindowManager)(AppLifecycleHandler);
