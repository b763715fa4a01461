/*
 * Drives the start of the application: it builds an ordered list of steps, hands them to a
 * pipeline runner and reacts to the outcome. initialize() begins the run without waiting for it;
 * success leads to onStartupComplete(), failure to handleInitializationError(), which either runs
 * the steps again after a pause or cleans up, shows a dialog and quits. The runner, the splash
 * window and the stopped flag are shared between the run, the delayed splash and stop(), so code
 * that has waited looks at them afresh. Only an instance that holds the application's lock may
 * start.
 */
import { DIContainer, Injectable } from "../core/container/di-container.ts";
import { ServiceTokens } from "../core/container/service-tokens.ts";
import type { EventManager } from "../core/events/event-manager.ts";
import type { HandlerFamily } from "../core/events/handler-family.ts";
import { createOperationTimer } from "../core/events/operation-timer.ts";
import { OTelLoggerFactory } from "../core/logging/otel-logger-factory.ts";
import { getCommonUserPath, getUserDataPath } from "../core/platform/common-user-path.ts";
import { getPlatformShell } from "../core/platform/platform-shell.ts";
import { removeForgottenFiles } from "../core/platform/remove-forgotten-files.ts";
import { createTempDbGuard } from "../database/vault/awaited-temp-dbs.ts";
import { messageOf } from "../libs/message-of.ts";
import { wait } from "../libs/wait.ts";
import { ExternalServiceHandlers } from "../window/handlers/external-services/external-service-handlers.ts";
import { FilesystemHandlers } from "../window/handlers/filesystem/filesystem-handlers.ts";
import { SettingsHandlers } from "../window/handlers/settings/settings-handlers.ts";
import { SystemHandlers } from "../window/handlers/system/system-handlers.ts";
import { SystemUtilityHandlers } from "../window/handlers/system/system-utility-handlers.ts";
import { PRODUCT_SCHEME } from "../window/links/product-scheme.ts";
import type { ProtocolManager } from "../window/links/protocol-manager.ts";
import { deleteDiscardedData } from "../window/user-data/discarded-data.ts";
import { MAIN_WINDOW_NAME, MAIN_WINDOW_OPTIONS } from "../window/window-create-options.ts";
import { DEV_SERVER_VARIABLES, type WindowManager } from "../window/window-manager.ts";
import { forgetTextsOfVectors } from "./core/forget-texts-of-vectors.ts";
import { infrastructureHooks } from "./core/infrastructure-hooks.ts";
import { renewDatabases } from "./core/renew-databases.ts";
import { mayShowWindows } from "./migration/may-show-windows.ts";
import { MigrationPipelineStep } from "./migration/migration-pipeline-step.ts";
import { getMigrationReadinessBarrier } from "./migration/migration-readiness-barrier.ts";
import { ErrorDialogManager } from "./pipeline/error-dialog-manager.ts";
import { ErrorSeverity } from "./pipeline/error-severity.ts";
import type { StartupContext } from "./pipeline/startup-context.ts";
import { StartupError } from "./pipeline/startup-error.ts";
import type { StartupStep } from "./pipeline/startup-step.ts";
import { StepLifecycle } from "./pipeline/step-lifecycle.ts";
import { type PipelineRunnerOptions, UnifiedPipelineRunner } from "./pipeline/unified-pipeline-runner.ts";
import { createLinkHandler } from "./protocol/create-link-handler.ts";
import { createLocalFileHandler } from "./protocol/create-local-file-handler.ts";
import { ProtocolBootstrapStep } from "./protocol/protocol-bootstrap-step.ts";
import type { UriHandler } from "./protocol/uri-handler.ts";
import { SplashWindow } from "./splash/splash-window.ts";
import { type BackgroundTask, BackgroundTaskScheduler } from "./steps/background-task-scheduler.ts";
import { DirectoriesStep } from "./steps/directories-step.ts";
import { GlobalsStep } from "./steps/globals-step.ts";
import { InfrastructureInitStep } from "./steps/infrastructure-init-step.ts";
import { MainWindowStep } from "./steps/main-window-step.ts";
import { RegisterHandlersStep } from "./steps/register-handlers-step.ts";
import { ServicesInitializationStep } from "./steps/services-initialization-step.ts";

const SPLASH_DELAY_MS = 500;
const RECOVERY_DELAY_MS = 1_000;

/**
 * These are only reported, never obeyed: checkDeprecatedFlags() names the ones it finds and the
 * start goes on as usual.
 */
const DEPRECATED_FLAGS = ["KESTRUNE_STARTUP_V2", "KESTRUNE_STARTUP_V3", "KESTRUNE_STARTUP_V4"];

/** Troubles that may pass by themselves. */
const PASSING_TROUBLES = [
  "sqlite_busy",
  "sqlite_locked",
  "econnrefused",
  "etimedout",
  "eacces",
  "permission denied",
];

/**
 * Each of these becomes a key in the handler map and leads to the same link handler; "local" has a
 * handler of its own.
 */
const LINK_TYPES = ["id", "search", "vault", "block", "tag", "datastore", "datasource"];

/** Brings the application up step by step, tries once more where that may help, and otherwise tells why it can't. */
export class ApplicationStartup {
  /**
   * Set only by a constructor call that finds the lock held. initialize() compares itself with it,
   * so an instance without the lock never starts anything.
   */
  static #instance: ApplicationStartup | undefined;

  /**
   * The object stays the same while its flag changes, so whoever keeps a reference sees the
   * change.
   */
  readonly appState = { isReady: false };
  /** The older request handlers, in the order in which they are registered. */
  readonly handlerSequence: readonly HandlerFamily[] = [
    SystemHandlers,
    FilesystemHandlers,
    SettingsHandlers,
    ExternalServiceHandlers,
    SystemUtilityHandlers,
  ];
  readonly #eventManager: EventManager;
  readonly #windowManager: WindowManager;
  readonly #protocolManager: ProtocolManager;
  /**
   * Must stay above the fields that use it: initializers run from top to bottom, and the timer,
   * the scheduler and the infrastructure step all read this logger.
   */
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.startup");
  readonly #perfLogger = createOperationTimer(this.#logger, { scope: "startup-pipeline" });
  readonly #lifecycle = new StepLifecycle();
  readonly #container = DIContainer.getInstance();
  readonly #scheduler = new BackgroundTaskScheduler(this.#logger);
  // A second run goes on from what these two have done in the first.
  readonly #infrastructureStep = this.createInfrastructureStep();
  /**
   * Assigned in the constructor because it needs the three managers, which aren't there yet when
   * field initializers run.
   */
  readonly #mainWindowStep!: MainWindowStep;
  #splash: SplashWindow | undefined;
  /**
   * The runner of the latest run; a recovery puts its own in the place of the first, so stop()
   * reaches the one at work.
   */
  #runner: UnifiedPipelineRunner | undefined;
  /**
   * Never set back to false. Code that has waited reads it to learn whether the application is
   * quitting meanwhile.
   */
  #isStopped = false;

  constructor(eventManager: EventManager, windowManager: WindowManager, protocolManager: ProtocolManager) {
    this.#eventManager = eventManager;
    this.#windowManager = windowManager;
    this.#protocolManager = protocolManager;
    // biome-ignore lint/correctness/noConstructorReturn: whoever constructs it again must not start it again.
    if (ApplicationStartup.#instance) return ApplicationStartup.#instance;
    // Comes after the return above, so a repeated construction makes no second main window step.
    this.#mainWindowStep = this.#createMainWindowStep();
    const { application } = getPlatformShell();
    if (application.hasLock()) {
      ApplicationStartup.#instance = this;
    } else {
      this.#logger.info("Another instance is already running, quitting");
      application.quit();
    }
  }

  static getInstance(): ApplicationStartup {
    // Without an instance that holds the lock, the container supplies one.
    return (
      ApplicationStartup.#instance ?? DIContainer.getInstance().resolve(ServiceTokens.ApplicationStartup)
    );
  }

  /** Returns at once; the start goes on. */
  initialize(): void {
    if (ApplicationStartup.#instance !== this) return;
    this.checkDeprecatedFlags();
    const showSplash = mayShowWindows();
    // Runs up to its first await right here, so the splash object exists before the pipeline
    // reports any progress.
    if (showSplash) void this.#showSplash();
    // Only the exact text "true" counts; "1" or "TRUE" leaves the steps sequential.
    const parallelExecution = process.env.ENABLE_PARALLEL_STARTUP === "true";
    const steps = this.buildSteps();
    this.#logger.info("🚀 Starting unified pipeline", {
      mode: parallelExecution ? "parallel" : "sequential",
      stepCount: steps.length,
      stepIds: steps.map(({ id }) => id),
      showSplash,
    });
    // Looks the splash up at each call, so progress is dropped quietly once the window has been
    // closed or has failed to open.
    const onProgress = (label: string, percent: number) => this.#splash?.updateProgress(label, percent);
    // Nobody awaits this run, so the catch is what keeps a rejection from going unhandled. It also
    // covers failures in onStartupComplete(), which #run() calls at its end.
    this.#run(steps, { parallelExecution, showSplash, maxConcurrency: 4, onProgress }).catch((error) =>
      this.handleInitializationError(error),
    );
  }

  /** Waits for what the start is at, and lets it do nothing more: the application quits. */
  async stop(): Promise<void> {
    // Set before anything is awaited, so that a recovery waiting for its second attempt finds it
    // and gives up.
    this.#isStopped = true;
    this.#scheduler.cleanup();
    await Promise.all([this.#closeSplash(), this.#runner?.stop()]);
  }

  checkDeprecatedFlags(): void {
    // Environment values are strings, so a flag set to "0" or "false" counts as present too. With
    // KESTRUNE_STARTUP_V3=0 the list is ["KESTRUNE_STARTUP_V3"].
    const deprecatedFlags = DEPRECATED_FLAGS.filter((flag) => process.env[flag]);
    if (deprecatedFlags.length === 0) return;
    const recommendation = "ENABLE_PARALLEL_STARTUP=true";
    this.#logger.warn(
      `Deprecated flags detected: ${deprecatedFlags.join(", ")}. Use ${recommendation} instead.`,
      { deprecatedFlags, recommendation },
    );
  }

  /** In the order in which they run unless they run side by side. */
  buildSteps(): StartupStep[] {
    const logger = this.#logger;
    // Each call makes new steps except the infrastructure and main window ones, which are shared
    // with later runs and with the legacy sequence. INTERFACE_API is read while the list is built,
    // thus before any of its steps has run, and must exist by then.
    return [
      new GlobalsStep(),
      new DirectoriesStep(globalThis.INTERFACE_API.INTERFACE_FILE_SYSTEM, logger),
      this.#infrastructureStep,
      new MigrationPipelineStep(logger),
      new RegisterHandlersStep(
        this.handlerSequence,
        (family) => this.#eventManager.registerHandler(family),
        logger,
      ),
      new ProtocolBootstrapStep(PRODUCT_SCHEME, this.#createUriHandlers(), logger),
      new ServicesInitializationStep(
        {
          checkHealth: () => this.checkHandlerHealth(),
          startServices: () => this.startServices(),
          markReady: () => this.#markReady(),
        },
        logger,
      ),
      this.#mainWindowStep,
    ];
  }

  createContext(): StartupContext {
    // Each run gets a new object, but the container, loggers and lifecycle inside it are the same,
    // so a recovery sees what the first run left in them.
    return {
      app: getPlatformShell().application,
      container: this.#container,
      logger: this.#logger,
      perfLogger: this.#perfLogger,
      lifecycle: this.#lifecycle,
    };
  }

  createInfrastructureStep(): InfrastructureInitStep {
    return new InfrastructureInitStep(infrastructureHooks, this.#logger);
  }

  async onStartupComplete(): Promise<void> {
    // Reached only after the runner has finished without an error, in a first run as in a
    // recovery. The splash is gone before anybody is told that the application is ready.
    await this.#closeSplash();
    getMigrationReadinessBarrier().markReady();
    this.#container.resolve(ServiceTokens.AppLifecycleHandler).markStartupComplete();
    this.#logger.info("Application startup completed successfully");
  }

  async startServices(): Promise<void> {
    this.#logger.info("Services scheduled for start");
    try {
      // Hands the tasks over without waiting for their work, so a slow one doesn't hold up the
      // start.
      this.#scheduler.schedule(this.getBackgroundServiceTasks());
      this.#logger.info("Services scheduled for start complete");
    } catch (error) {
      await this.handleInitializationError(error);
    }
  }

  /**
   * The delays are in milliseconds: 5 or 10 seconds.
   */
  getBackgroundServiceTasks(): BackgroundTask[] {
    return [
      { name: "Datastore schedules", delayMs: 5_000, run: () => {} },
      { name: "Discarded data", delayMs: 5_000, run: deleteDiscardedData },
      {
        name: "Vault schemas",
        delayMs: 5_000,
        // The module is loaded only when the task runs, which keeps it out of the work done at
        // launch.
        run: async () => {
          const { verifyVaultSchema } = await import("./migration/verify-vault-schema.ts");
          await verifyVaultSchema({ appDataPath: getUserDataPath(), logger: this.#logger });
        },
      },
      { name: "Deleted conversations", delayMs: 10_000, run: renewDatabases },
      { name: "Texts of vectors", delayMs: 10_000, run: forgetTextsOfVectors },
      {
        name: "Forgotten temporary files",
        delayMs: 5_000,
        // The connection manager is resolved when the task runs, not when the list is made, so it
        // needn't be registered any earlier.
        run: () => {
          const { connectionManager } = DIContainer.getInstance().resolve(ServiceTokens.DatabaseInfra);
          return removeForgottenFiles(getCommonUserPath("temp"), createTempDbGuard(connectionManager));
        },
      },
    ];
  }

  /** Whether every registered family of older handlers has its instance. */
  checkHandlerHealth(): boolean {
    try {
      // An empty collection counts as healthy, since every() is true for it. An exception while
      // the handlers are fetched is turned into false below.
      const isHealthy = [...this.#eventManager.getHandlers()].every(Boolean);
      if (!isHealthy) this.#logger.error("Handler not initialized");
      return isHealthy;
    } catch (error) {
      this.#logger.error("Handler health check failed", { error });
      return false;
    }
  }

  /** Never fails: in the end the application quits. */
  async handleInitializationError(error: unknown): Promise<void> {
    try {
      this.#logger.error("ApplicationStartup handleInitializationError failed", { error });
      // The splash goes first on both paths, before a dialog or a second run.
      await this.#closeSplash();
      const canRecover = this.canRecover(error);
      this.#logger.info(`ApplicationStartup canRecover ${canRecover}`);
      if (canRecover) {
        // A successful second run ends here; without the return the application would go on to
        // quit although it had started. A failed one throws into the catch below, which logs it
        // and lets the quit follow.
        await this.attemptRecovery(error);
        return;
      }
      await this.cleanup();
      // If the user's answer to an earlier dialog has already begun a quit, a second dialog would
      // only get in the way.
      if (!(await this.#isQuitting())) await this.showFatalErrorDialog(error);
    } catch (failure) {
      this.#logger.error("Fatal error during error handling", { error: failure });
    }
    // Reached after a fatal error and after a failure of the error handling itself, so neither
    // leaves a half-started application running.
    getPlatformShell().application.quit();
  }

  canRecover(error: unknown): boolean {
    // Object() turns null, undefined and plain strings into objects, so that reading severity from
    // whatever was thrown can't fail.
    const { severity } = Object(error) as { severity?: unknown };
    // A severity outweighs the text: a FATAL error whose message contains "SQLITE_BUSY" isn't
    // tried again. Only errors without one are judged by their message.
    if (severity !== undefined) {
      return severity === ErrorSeverity.RECOVERABLE || severity === ErrorSeverity.DEGRADED;
    }
    // The list is in lower case, so the message has to be as well: "EACCES: permission denied"
    // matches, "Disk is full" doesn't.
    const message = messageOf(error).toLowerCase();
    return PASSING_TROUBLES.some((trouble) => message.includes(trouble));
  }

  /** One more run, step after step. */
  async attemptRecovery(error: unknown): Promise<void> {
    this.#logger.info("Attempting error recovery", { errorMessage: messageOf(error) });
    await wait(RECOVERY_DELAY_MS);
    // stop() may have been called during the pause. Returning normally is enough, because a quit
    // is then under way.
    if (this.#isStopped) return;
    try {
      // Called directly rather than through initialize(), so a failure comes back here instead of
      // going to handleInitializationError() as a new error.
      await this.#run(this.buildSteps(), { showSplash: false });
    } catch (failure) {
      this.#logger.error("Recovery attempt failed", { error: failure });
      // Most such failures are no end by themselves, so nobody has told the user.
      if (!(await this.#isQuitting()))
        await new ErrorDialogManager().showFatalDialog(toStartupError(failure));
      // The caller needs the exception: a normal return would count as a recovery and leave the
      // application running.
      throw failure;
    }
  }

  async showFatalErrorDialog(error: unknown): Promise<void> {
    await new ErrorDialogManager().showErrorDialog(toStartupError(error));
  }

  /** Never fails. Nothing is logged afterwards. */
  async cleanup(): Promise<void> {
    this.#logger.info("ApplicationStartup cleanup started");
    await this.#closeSplash();
    try {
      // These share one try, so the first that throws skips those after it.
      this.#scheduler.cleanup();
      await this.#windowManager.cleanup();
      this.#protocolManager.cleanup();
      this.#eventManager.cleanup();
      await this.#container.resolve(ServiceTokens.SearchService).cleanup();
      this.#logger.info("ApplicationStartup cleanup complete");
    } catch (error) {
      this.#logger.error("ApplicationStartup cleanup failed", { error });
    } finally {
      // The loggers are closed last, in finally, because both the success and the failure message
      // above still need them.
      await OTelLoggerFactory.getInstance().cleanup();
    }
  }

  /**
   * Registers the same families in the same order as the pipeline's step does.
   */
  registerHandlersLegacy(): void {
    for (const family of this.handlerSequence) this.#eventManager.registerHandler(family);
  }

  /** Starts without splash window, time limits and retries. */
  async initializeLegacySequence(): Promise<void> {
    try {
      this.registerHandlersLegacy();
      await this.#infrastructureStep.run();
      await this.startServices();
      this.#markReady();
    } catch (error) {
      await this.handleInitializationError(error);
      // Without this return the main window would be opened after a failed start.
      return;
    }
    // Stands outside the try because it deals with its own errors; inside, the two would be easy
    // to handle twice.
    await this.initializeMainWindow();
  }

  async initializeMainWindow(): Promise<void> {
    this.#logger.info("ApplicationStartup initializeMainWindow started");
    try {
      await this.#mainWindowStep.run(this.createContext());
      this.#logger.info("ApplicationStartup initializeMainWindow complete");
    } catch (error) {
      await this.handleInitializationError(error);
    }
  }

  async #run(steps: readonly StartupStep[], options: Partial<PipelineRunnerOptions>): Promise<void> {
    // Stored before the run begins, so that stop() and the waiting splash can find it while the
    // steps are at work.
    this.#runner = new UnifiedPipelineRunner(steps, this.#logger, this.#perfLogger, options);
    await this.#runner.run(this.createContext());
    await this.onStartupComplete();
  }

  /**
   * Only a start that takes its time gets one: the browser opens its windows one after the other, so the main window
   * would come later, and the splash window just before it.
   */
  async #showSplash(): Promise<void> {
    // Assigned before the first await; closing the splash during the waits below clears the field
    // again, and then no window is created.
    this.#splash = new SplashWindow();
    await getPlatformShell().whenOpen();
    await wait(SPLASH_DELAY_MS);
    // What follows the core takes little time, or has a window of its own that this one would cover.
    if (this.#runner?.getCompletedSteps().has(this.#infrastructureStep.id)) return;
    try {
      // The field may have been cleared during the delay by a finished start, an error or stop().
      // A failure here costs only the splash, not the start.
      await this.#splash?.create();
    } catch (error) {
      this.#logger.warn("Splash screen creation failed, continuing without it", { error: messageOf(error) });
      this.#splash = undefined;
    }
  }

  async #closeSplash(): Promise<void> {
    // Does nothing when there is no splash, so the several paths that end a start can all call it.
    await this.#splash?.destroy();
    this.#splash = undefined;
  }

  /** Whether the answer to a failed step's dialog ends the application: a quit begins in the event loop's next turn. */
  async #isQuitting(): Promise<boolean> {
    await new Promise(setImmediate);
    return this.#isStopped;
  }

  #markReady(): void {
    this.appState.isReady = true;
  }

  #createUriHandlers(): ReadonlyMap<string, UriHandler> {
    // One handler serves all seven link types, so the map has eight keys with "local".
    const followLink = createLinkHandler(this.#protocolManager);
    return new Map([
      ["local", createLocalFileHandler()],
      ...LINK_TYPES.map((type): [string, UriHandler] => [type, followLink]),
    ]);
  }

  #createMainWindowStep(): MainWindowStep {
    // A function, so the environment is read when the information is asked for, not when the step
    // is made.
    const devInfo = () => ({
      mainWindow: process.env[DEV_SERVER_VARIABLES.main_window!] || "NOT SET",
      runMode: process.env.NODE_ENV,
    });
    // The options are spread first, so the id and devInfo given here win over entries of the same
    // name.
    return new MainWindowStep(this.#windowManager, this.#eventManager, this.#protocolManager, this.#logger, {
      ...MAIN_WINDOW_OPTIONS,
      id: MAIN_WINDOW_NAME,
      devInfo,
    });
  }
}

// The tokens stand in the order of the constructor's parameters; change both together.
Injectable(
  ServiceTokens.EventManager,
  ServiceTokens.WindowManager,
  ServiceTokens.ProtocolManager,
)(ApplicationStartup);

function toStartupError(error: unknown): StartupError {
  // Passed on as it is, to keep its own step, severity and message for the user. Anything else is
  // wrapped as fatal, with the original as its cause.
  if (error instanceof StartupError) return error;
  const message = messageOf(error);
  return new StartupError(message, {
    stepId: "unknown",
    severity: ErrorSeverity.FATAL,
    userMessage: `The application failed to start: ${message}`,
    cause: error,
  });
}
