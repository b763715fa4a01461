/*
 * Prepares the process step by step, then leaves the rest of the start to a listener that acts on
 * the first INITIALIZE_CORE event. The order matters: the container must hold the core services
 * before the event bus, the logging configuration and the lifecycle handler are taken from it. The
 * same container is passed to each helper and to the closing that runs at the final quit. A
 * failure in any step is logged and ends the application.
 */
import { AppGlobalEvent } from "../../../../shared/channels/app-global.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { logEarly } from "../../core/logging/log-early.ts";
import { LoggingConfigurationService } from "../../core/logging/logging-configuration-service.ts";
import { initializeAppFacade } from "../../core/platform/app-facade.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { PRODUCT_SCHEME } from "../../window/links/product-scheme.ts";
import { closeLogs } from "../life/close-logs.ts";
import { getRuntimeShutdownBarrier } from "../life/runtime-shutdown-barrier.ts";
import { takeLastWords } from "../life/take-last-words.ts";
import { initializeProcessGlobals } from "../steps/process-globals.ts";
import { connectEventBus } from "./connect-event-bus.ts";
import { moveTemporaryFiles } from "./move-temporary-files.ts";
import { setupCoreServices } from "./setup-core-services.ts";
import { startAttention } from "./start-attention.ts";

/** Prepares everything that must stand before the desktop is ready: from then on its notices drive the start. */
export async function initializeApplication(): Promise<void> {
  const { application } = getPlatformShell();
  try {
    await initializeAppFacade();
    // Comes before the process globals and the services, so that temporary files they create
    // already go to the chosen folder.
    moveTemporaryFiles(application.getPath("userData"));
    await initializeProcessGlobals();
    const container = DIContainer.getInstance();
    setupCoreServices(container);
    connectEventBus(container);
    startAttention(container);
    await startLoggingConfiguration(container);
    // Listens before the lifecycle handler is initialized, so that an event published from then on
    // finds its listener.
    startOnceReady(container);
    container.resolve(ServiceTokens.AppLifecycleHandler).initialize();
    // The closing begins only when the event fires, and waitFor is given its promise.
    application.on("final-quit", ({ waitFor }) => waitFor(closeCoreServices(container)));
    container.resolve(ServiceTokens.ProtocolManager).registerProtocol(PRODUCT_SCHEME);
  } catch (error) {
    // The failure may have come before the logging configuration was started, hence the early log.
    // Nothing is thrown on: the caller's promise resolves and the quit follows.
    logEarly("error", "Error during application initialization", { error });
    application.quit();
  }
}

async function startLoggingConfiguration(container: DIContainer): Promise<void> {
  const logging = new LoggingConfigurationService(container.resolve(ServiceTokens.CentralEventBus));
  container.bind(ServiceTokens.LoggingConfigurationService, logging, { type: "singleton" });
  await logging.initializeService();
}

function startOnceReady(container: DIContainer): void {
  // The callback uses the function that this call returns, so the event must not be delivered
  // before the subscription has returned.
  const stopListening = container
    .resolve(ServiceTokens.EventManager)
    .subscribeToGlobal(AppGlobalEvent.INITIALIZE_CORE, () => {
      // A second event must not start the application again.
      stopListening();
      const barrier = getRuntimeShutdownBarrier();
      // The user may have thought better of it.
      if (barrier.isRunning() || barrier.isComplete()) return;
      const startup = container.resolve(ServiceTokens.ApplicationStartup);
      // First of all, or it would begin more and show failures while pages are waited for.
      barrier.stopFirst("startup", () => startup.stop());
      barrier.stopFirst("last-words", takeLastWords);
      // Both stops are registered before this call, so a quit in the middle of the start finds
      // them. The call itself is not waited for here.
      startup.initialize();
    });
}

/** Ends what serves until the very end, the log last. */
async function closeCoreServices(container: DIContainer): Promise<void> {
  // One is awaited before the next begins, so the log is still open while the two services shut
  // down.
  await container.resolve(ServiceTokens.PowerManagementSubsystem).shutdown();
  await container.resolve(ServiceTokens.LoggingConfigurationService).shutdown();
  await closeLogs();
}
