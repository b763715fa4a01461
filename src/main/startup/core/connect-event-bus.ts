/*
 * Attaches the routers that carry events from the bus to their destinations and ties their life to
 * that of the application. The bus and the window manager must be bound in the container
 * beforehand. The renderer router is the one with a state to maintain: it is told when the main
 * page starts and stops listening.
 */
import { join } from "node:path";
import { BridgeChannel } from "../../../../shared/channels/bridge.ts";
import type { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { AsyncCompletionRouter } from "../../core/event-bus/async-completion-router.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { ConsoleRouter } from "../../core/event-bus/console-router.ts";
import type { EventRouter } from "../../core/event-bus/event-router.ts";
import { EventLogFileObserver } from "../../core/event-bus/observers/event-log-file-observer.ts";
import { PersistenceRouter } from "../../core/event-bus/persistence-router.ts";
import { RendererRouter } from "../../core/event-bus/renderer-router.ts";
import { StreamRouter } from "../../core/event-bus/stream-router.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { parseEnvBoolean } from "../../core/platform/environment-switches.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { MAIN_WINDOW_NAME } from "../../window/window-create-options.ts";
import type { WindowManager } from "../../window/window-manager.ts";

/** Brings the bus's events to the window, the console and, for developers, to files, until the application ends. */
export function connectEventBus(container: DIContainer): void {
  const bus = container.resolve(ServiceTokens.CentralEventBus);
  const windowManager = container.resolve(ServiceTokens.WindowManager);
  const rendererRouter = new RendererRouter(windowManager);
  const routers: EventRouter[] = [
    new AsyncCompletionRouter(windowManager),
    new StreamRouter(windowManager),
    rendererRouter,
    new ConsoleRouter(),
    new PersistenceRouter(),
  ];
  for (const router of routers) bus.attachRouter(router);
  // Takes the same router instance that is attached to the bus, since switching another would have
  // no effect on delivery.
  followMainPage(windowManager, rendererRouter);
  // Off unless the variable is set, so no event files are written by default.
  if (parseEnvBoolean(process.env.EVENT_BUS_LOG_FILES, false)) writeEventFiles(bus);
  getPlatformShell().application.on("final-quit", () => {
    // destroy is optional, and routers without it are passed over.
    for (const router of routers) router.destroy?.();
  });
}

// What is sent before the page listens would be lost.
function followMainPage(windowManager: WindowManager, rendererRouter: RendererRouter): void {
  getPlatformShell().requests.on(BridgeChannel.PAGE_READY, ({ sender }) => {
    // Other windows can report readiness on the same channel. Only the main window's page may open
    // the way for events.
    if (sender.id === windowManager.getMainWindow()?.id) rendererRouter.setRendererReady(true);
  });
  windowManager.onWindowBuilt((name, { page }) => {
    // A reload replaces the page that was listening, so the router counts as not ready until the
    // new page reports PAGE_READY.
    if (name === MAIN_WINDOW_NAME) page.on("navigated", () => rendererRouter.setRendererReady(false));
  });
}

function writeEventFiles(bus: CentralEventBus): void {
  const observer = new EventLogFileObserver(join(getCommonUserPath("logs"), "events"));
  bus.subscribe((event) => observer.onEvent(event));
  // Handing the flush to waitFor lets the quit wait for events that are not yet written.
  getPlatformShell().application.on("final-quit", ({ waitFor }) => waitFor(observer.flush()));
}
