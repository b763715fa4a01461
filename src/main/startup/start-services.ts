/*
 * Brings up the core services in a fixed order: the shell and the loggers, then the container's
 * bindings and the event bus with its routers, and last the window. The main window object is made
 * early because several routers need it, but it opens only at the end. The renderer router learns
 * from a bridge message that the page is ready, and the callback handed to the window sets it back
 * to not ready. Quitting is held up until the services have stopped.
 */
import { BridgeChannel } from "../../../shared/channels/bridge.ts";
import type { DesktopShell } from "../../shell/desktop-shell.ts";
import { DIContainer } from "../core/container/di-container.ts";
import { ServiceTokens } from "../core/container/service-tokens.ts";
import { AsyncCompletionRouter } from "../core/event-bus/async-completion-router.ts";
import { CentralEventBus } from "../core/event-bus/central-event-bus.ts";
import { ConsoleRouter } from "../core/event-bus/console-router.ts";
import type { EventRouter } from "../core/event-bus/event-router.ts";
import { RendererRouter } from "../core/event-bus/renderer-router.ts";
import { StreamRouter } from "../core/event-bus/stream-router.ts";
import { LoggingConfigurationService } from "../core/logging/logging-configuration-service.ts";
import { OTelLoggerFactory } from "../core/logging/otel-logger-factory.ts";
import { initializeAppFacade } from "../core/platform/app-facade.ts";
import { createAppEnvironment } from "../core/platform/platform-environment.ts";
import { providePlatformShell } from "../core/platform/platform-shell.ts";
import { IpcChannelBridge } from "../interfaces/SubSystem/bridge/ipc-channel-bridge.ts";
import { MainWindow } from "./main-window.ts";

const SINGLETON = { type: "singleton" };

/** Binds the core services, connects the event bus to the window and opens it. */
export async function startServices(shell: DesktopShell): Promise<void> {
  const { application, requests } = shell;
  providePlatformShell(shell);
  await initializeAppFacade();
  const loggers = OTelLoggerFactory.initialize({ serviceVersion: application.version });

  const container = DIContainer.getInstance();
  const bus = new CentralEventBus();
  container.bind(ServiceTokens.PlatformEnvironment, createAppEnvironment(application), SINGLETON);
  container.bind(ServiceTokens.CentralEventBus, bus, SINGLETON);
  container.bind(ServiceTokens.OTelLoggerFactory, loggers, SINGLETON);
  container.bind(ServiceTokens.IpcChannelBridge, new IpcChannelBridge(requests, bus), SINGLETON);

  const mainWindow = new MainWindow();
  const rendererRouter = new RendererRouter(mainWindow);
  const routers: EventRouter[] = [
    new AsyncCompletionRouter(mainWindow),
    new StreamRouter(mainWindow),
    rendererRouter,
    new ConsoleRouter(),
  ];
  // The routers are attached before the logging service starts on the same bus, so whatever it may
  // send while starting finds them in place.
  for (const router of routers) bus.attachRouter(router);

  const logging = new LoggingConfigurationService(bus);
  container.bind(ServiceTokens.LoggingConfigurationService, logging, SINGLETON);
  await logging.initializeService();

  // Has to listen before the window opens, or the page could report itself ready unheard.
  requests.on(BridgeChannel.PAGE_READY, () => rendererRouter.setRendererReady(true));
  application.on("last-window-closed", () => application.quit());
  stopBeforeQuitting(shell, async () => {
    await logging.cleanup();
    for (const router of routers) router.destroy?.();
    // The loggers go last, so that they are still there while the logging service and the routers
    // stop.
    await loggers.cleanup();
  });
  shell.announceReady();

  await mainWindow.open(shell, () => rendererRouter.setRendererReady(false));
}

// The first quit is held back until everything has stopped; the second one passes.
function stopBeforeQuitting({ application }: DesktopShell, stop: () => Promise<void>): void {
  let isStopped = false;
  application.on("quit-pending", (notice) => {
    if (isStopped) return;
    notice.cancel();
    void stop()
      .catch((error: unknown) => console.error("Stopping the services failed:", error))
      .finally(() => {
        // Reached after a failed stop as well, since the error is caught before: a failure is
        // printed but doesn't keep the application from quitting. The flag must be set before quit
        // is called, or the notice that follows would be cancelled again.
        isStopped = true;
        application.quit();
      });
  });
}
