/*
 * Holds the debug flag, the execution context and the cleanup settings, and turns requests from
 * the window into changes of them. A change of debug mode or context sets the console level
 * through OTelLoggerFactory, then goes out as a bus event, which the channel config forwards to
 * the window. Cleanup requests are merged with the stored settings and handed to
 * LogCleanupService. Renderer log records take another path: they arrive on the request hub, are
 * validated, and are written by a logger of this process. Call initializeService before use and
 * cleanup at the end, since the hub listeners are added and removed by hand.
 */
import type { z } from "zod";
import {
  ALLOWED_RENDERER_LOGGER_NAMES,
  FALLBACK_RENDERER_LOGGER,
  LOGGING_CHANNELS,
  LOGGING_EVENTS,
} from "../../../../shared/channels/logging.ts";
import type { NamedLogLevel } from "../../../../shared/logging/named-log-level.ts";
import type { RequestEvent } from "../../../shell/api/request-hub.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { CentralEventBus } from "../event-bus/central-event-bus.ts";
import { isDevelopmentMode } from "../platform/is-development-mode.ts";
import { getPlatformShell } from "../platform/platform-shell.ts";
import {
  DEFAULT_LOG_CLEANUP_CONFIG,
  emptyCleanupResult,
  type LogCleanupConfig,
  type LogCleanupResult,
  LogCleanupService,
  type LogCleanupStats,
} from "./log-cleanup-service.ts";
import { readLogLevelFromEnv } from "./log-level.ts";
import { type LoggingExecutionContextSchema, loggingChannelConfig } from "./logging-channel-config.ts";
import { OTelLoggerFactory } from "./otel-logger-factory.ts";
import { RendererLogRecordSchema } from "./renderer-log-record.ts";

/**
 * Derived from the schema that checks requests, so the two cannot drift apart.
 */
export type LoggingExecutionContext = z.infer<typeof LoggingExecutionContextSchema>;

/** Lets the window steer logging and clean up old files, and takes the window's own log records. */
export class LoggingConfigurationService extends SubSystemBaseClass<typeof loggingChannelConfig> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.logging-config");
  readonly #cleanupService = new LogCleanupService();
  #debugMode = false;
  /**
   * The context that was set, kept apart from debug mode so that switching debug mode off returns
   * to it.
   */
  #executionContext: LoggingExecutionContext = "production";
  /**
   * Starts as the shared default object, so it must be replaced and never changed in place;
   * setCleanupConfig builds a new object for that reason.
   */
  #cleanupConfig: LogCleanupConfig = DEFAULT_LOG_CLEANUP_CONFIG;

  constructor(eventBus: CentralEventBus) {
    super(eventBus, { subsystemName: "logging-configuration", channelConfig: loggingChannelConfig });
  }

  /**
   * Resets debug mode and derives the context from the run mode, but leaves the cleanup settings
   * as they are. The level is applied after both fields are set, because it is worked out from
   * them.
   */
  async initializeService(): Promise<void> {
    await this.initialize();
    this.#answerDebugRequests();
    this.#answerLoggerRequests();
    this.#answerCleanupRequests();
    const { requests } = getPlatformShell();
    // These two channels are not in loggingChannelConfig, so they are attached to the hub directly
    // and cleanup has to detach them.
    requests.on(LOGGING_CHANNELS.RENDERER_LOG, this.#onRendererLog);
    requests.on(LOGGING_CHANNELS.RENDERER_READY, this.#onRendererReady);

    this.#executionContext = isDevelopmentMode() ? "development" : "production";
    this.#debugMode = false;
    this.#applyLogLevelForContext();
    this.#cleanupService.startScheduledCleanup(this.#cleanupConfig);
    // Start-up goes on meanwhile; a failure has been logged when it gets here.
    if (this.#cleanupConfig.runOnStartup) this.runCleanup().catch(() => {});
    this.#logger.info("LoggingConfigurationService initialized", {
      debugMode: this.#debugMode,
      context: this.#executionContext,
      cleanupConfig: this.#cleanupConfig,
    });
  }

  getDebugMode(): boolean {
    return this.#debugMode;
  }

  /** The context in force: debug mode overrides the one that was set. */
  getExecutionContext(): LoggingExecutionContext {
    return this.#debugMode ? "debugMode" : this.#executionContext;
  }

  getDebugState(): { enabled: boolean; context: LoggingExecutionContext } {
    return { enabled: this.#debugMode, context: this.getExecutionContext() };
  }

  /**
   * Does nothing when the flag already has this value, so no event is repeated. The flag must
   * change before the next two calls, as both read it through getExecutionContext.
   */
  async setDebugMode(enabled: boolean): Promise<void> {
    if (enabled === this.#debugMode) return;
    this.#debugMode = enabled;
    this.#applyLogLevelForContext();
    this.#announceDebugState();
    this.#logger.info("Debug mode changed", this.getDebugState());
  }

  /**
   * While debug mode is on, the new context is stored but the level stays at debug, and the state
   * is announced even if the context is the same. With debug mode off, setting "production" over
   * "production" returns early without an event.
   */
  async setExecutionContext(newContext: LoggingExecutionContext): Promise<void> {
    const oldContext = this.#executionContext;
    if (newContext === oldContext && !this.#debugMode) return;
    this.#executionContext = newContext;
    this.#applyLogLevelForContext();
    this.#announceDebugState();
    this.#logger.info("Execution context changed", { oldContext, newContext, debugMode: this.#debugMode });
  }

  /**
   * The callback can get the same value twice in a row, because setExecutionContext publishes this
   * event too while debug mode itself is unchanged.
   */
  onDebugModeChange(callback: (enabled: boolean) => void): void {
    this.subscribe<{ enabled: boolean }>(LOGGING_EVENTS.DEBUG_MODE_CHANGED, ({ enabled }) =>
      callback(enabled),
    );
  }

  offDebugModeChange(_callback: (enabled: boolean) => void): void {
    this.#logger.warn("offDebugModeChange not fully implemented in new architecture");
  }

  /**
   * A copy, so a caller that changes it does not alter the settings in force.
   */
  getCleanupConfig(): LogCleanupConfig {
    return { ...this.#cleanupConfig };
  }

  /**
   * Fields left out of changes keep their value: { retentionDays: 3 } leaves enabled alone. With
   * silent set, only the event is dropped; the schedule is still updated and the change still
   * logged.
   */
  setCleanupConfig(changes: Partial<LogCleanupConfig>, silent = false): void {
    const oldConfig = this.#cleanupConfig;
    const newConfig = { ...oldConfig, ...changes };
    this.#cleanupConfig = newConfig;
    this.#reschedule(newConfig);
    if (!silent) this.#announceCleanupConfig(newConfig);
    this.#logger.info("Cleanup configuration updated", { oldConfig, newConfig });
  }

  /**
   * Later spreads win: stored settings, then overrides, then dryRun if it was given. With dryRun
   * false in the settings and true in the call, the run is a dry one; undefined adds no key and so
   * overrides nothing. The merged settings hold for this run only. A failure is logged and thrown
   * on, and CLEANUP_COMPLETED is then not published.
   */
  async runCleanup(overrides: Partial<LogCleanupConfig> = {}, dryRun?: boolean): Promise<LogCleanupResult> {
    try {
      const config = { ...this.#cleanupConfig, ...overrides, ...(dryRun !== undefined && { dryRun }) };
      this.#logger.info("Starting manual log cleanup", { config });
      const result = await this.#cleanupService.cleanupLogs(config);
      this.publish(LOGGING_EVENTS.CLEANUP_COMPLETED, { result, timestamp: Date.now() });
      const { success, filesDeleted, bytesFreed } = result;
      this.#logger.info("Manual log cleanup completed", { success, filesDeleted, bytesFreed });
      return result;
    } catch (error) {
      this.#logger.error("Manual log cleanup failed", { error });
      throw error;
    }
  }

  /**
   * Stops the schedule and detaches the hub listeners before the base class cleans up, so neither
   * is still feeding the service by then. The methods passed here are the same function objects
   * that initializeService attached, without which removeListener would find nothing. An error is
   * logged and thrown on, skipping the steps after it.
   */
  override async cleanup(): Promise<void> {
    this.#logger.info("LoggingConfigurationService cleanup started", { cleanupConfig: this.#cleanupConfig });
    try {
      this.#logger.debug("Stopping scheduled cleanup");
      this.#cleanupService.stopScheduledCleanup();
      this.#logger.debug("Cleaning up cleanup service");
      this.#cleanupService.cleanup();
      const { requests } = getPlatformShell();
      requests.removeListener(LOGGING_CHANNELS.RENDERER_LOG, this.#onRendererLog);
      requests.removeListener(LOGGING_CHANNELS.RENDERER_READY, this.#onRendererReady);
      await super.cleanup();
      this.#logger.info("LoggingConfigurationService cleanup completed successfully");
    } catch (error) {
      const { message, stack } = error as Error;
      this.#logger.error("Error during LoggingConfigurationService cleanup", { error: message, stack });
      throw error;
    }
  }

  /**
   * The answers go through #attempt with refuse, so the window gets { success: false, error }
   * instead of a rejected request.
   */
  #answerDebugRequests(): void {
    this.onIpcEvent(LOGGING_CHANNELS.TOGGLE_DEBUG_MODE, () =>
      this.#attempt(
        "Failed to toggle debug mode",
        async () => {
          await this.setDebugMode(!this.#debugMode);
          return { success: true, debugMode: this.#debugMode };
        },
        refuse,
      ),
    );
    this.onIpcEvent(LOGGING_CHANNELS.SET_DEBUG_MODE, ({ enabled }) =>
      this.#attempt(
        "Failed to set debug mode",
        async () => {
          await this.setDebugMode(enabled);
          return { success: true, debugMode: enabled };
        },
        refuse,
      ),
    );
    this.onIpcEvent(LOGGING_CHANNELS.SET_EXECUTION_CONTEXT, ({ context }) =>
      this.#attempt(
        "Failed to set execution context",
        async () => {
          await this.setExecutionContext(context);
          return { success: true, context };
        },
        refuse,
      ),
    );
  }

  #answerLoggerRequests(): void {
    this.onIpcEvent(LOGGING_CHANNELS.GET_CONFIG, () => {
      const { totalLoggers, fileLoggers } = OTelLoggerFactory.getInstanceMetrics();
      return {
        debugMode: this.#debugMode,
        context: this.#executionContext,
        loggerCount: totalLoggers,
        fileLoggerCount: fileLoggers,
      };
    });
    this.onIpcEvent(LOGGING_CHANNELS.GET_METRICS, () => {
      const { totalLoggers, fileLoggers, enhancedLoggers, memoryUsage } =
        OTelLoggerFactory.getInstanceMetrics();
      // Enhanced loggers are counted within totalLoggers, so the standard ones are the remainder:
      // 10 in total with 3 enhanced gives 7.
      const loggersByType = { standard: totalLoggers - enhancedLoggers, enhanced: enhancedLoggers };
      return { totalLoggers, fileLoggers, loggersByType, memoryUsage };
    });
    // Only tells the window of the wish: the console's level follows the context.
    this.onIpcEvent(LOGGING_CHANNELS.SET_LOG_LEVEL, ({ level, loggerName, transport }) =>
      this.#attempt(
        "Failed to set log level",
        async () => {
          const request = { level, loggerName, transport };
          this.publish(LOGGING_EVENTS.LOG_LEVEL_CHANGED, request);
          this.#logger.info("Log level change requested", request);
          return { success: true };
        },
        refuse,
      ),
    );
  }

  #answerCleanupRequests(): void {
    // The outer success says that the run did not throw; the success inside result is the cleanup
    // service's own verdict, so both need checking.
    this.onIpcEvent(LOGGING_CHANNELS.CLEANUP_LOGS, (request) =>
      this.#attempt(
        "Failed to run cleanup",
        async () => ({ success: true, result: await this.runCleanup(request?.config, request?.dryRun) }),
        (message) => ({ success: false, result: failedCleanupResult(message) }),
      ),
    );
    this.onIpcEvent(LOGGING_CHANNELS.GET_CLEANUP_CONFIG, () => ({ config: this.getCleanupConfig() }));
    // Either answer carries the settings in force afterwards, so the window can show the true
    // state even when the change failed.
    this.onIpcEvent(LOGGING_CHANNELS.SET_CLEANUP_CONFIG, ({ config }) =>
      this.#attempt(
        "Failed to update cleanup configuration",
        async () => {
          this.setCleanupConfig(config);
          return { success: true, config: this.getCleanupConfig() };
        },
        () => ({ success: false, config: this.getCleanupConfig() }),
      ),
    );
    this.onIpcEvent(LOGGING_CHANNELS.GET_CLEANUP_STATS, (request) =>
      this.#attempt(
        "Failed to get cleanup stats",
        async () => {
          // The request's fields are merged for this count only and are not stored.
          const stats = await this.#cleanupService.getCleanupStats({
            ...this.#cleanupConfig,
            ...request?.config,
          });
          // Turns the dates into ISO text, and a missing date into null, as SentCleanupStats
          // demands. With no log files both dates are null.
          return {
            ...stats,
            oldestFileDate: stats.oldestFileDate?.toISOString() ?? null,
            newestFileDate: stats.newestFileDate?.toISOString() ?? null,
          };
        },
        () => ({
          totalLogFiles: 0,
          eligibleForDeletion: 0,
          totalSizeBytes: 0,
          eligibleSizeBytes: 0,
          oldestFileDate: null,
          newestFileDate: null,
        }),
      ),
    );
  }

  /** The answer to a request, or the one that tells the window of its failure. */
  async #attempt<Answer, Failure>(
    failure: string,
    answer: () => Promise<Answer>,
    answerFailure: (message: string) => Failure,
  ): Promise<Answer | Failure> {
    try {
      // The await is needed: returning the bare promise would let a rejection pass by the catch
      // below, and the caller would get no failure answer.
      return await answer();
    } catch (error) {
      this.#logger.error(failure, { error });
      return answerFailure(messageOf(error));
    }
  }

  /**
   * The table is built on every call, so in development the level from the environment is read
   * anew at each change. Being a full Record, it does not compile if a context lacks a level.
   */
  #applyLogLevelForContext(): void {
    const levels: Record<LoggingExecutionContext, NamedLogLevel> = {
      debugMode: "debug",
      development: readLogLevelFromEnv(),
      production: "info",
    };
    OTelLoggerFactory.setLogLevel(levels[this.getExecutionContext()]);
  }

  #announceDebugState(): void {
    this.publish(LOGGING_EVENTS.DEBUG_MODE_CHANGED, { ...this.getDebugState(), timestamp: Date.now() });
  }

  /**
   * Runs a schedule only if both flags are set: scheduledCleanup true with enabled false stops it.
   * An error is just logged, because the new settings are already stored by now and should still
   * be announced.
   */
  #reschedule(config: LogCleanupConfig): void {
    try {
      if (config.scheduledCleanup && config.enabled) this.#cleanupService.startScheduledCleanup(config);
      else this.#cleanupService.stopScheduledCleanup();
    } catch (error) {
      this.#logger.warn("Failed to start scheduled cleanup during config update", { error });
    }
  }

  /**
   * A failed publish is logged at debug level and goes no further, so setCleanupConfig still
   * completes.
   */
  #announceCleanupConfig(config: LogCleanupConfig): void {
    try {
      this.publish(LOGGING_EVENTS.CLEANUP_CONFIG_CHANGED, { config, timestamp: Date.now() });
    } catch (error) {
      this.#logger.debug("Failed to emit cleanup config change event (likely during shutdown)", { error });
    }
  }

  /**
   * An arrow function in a field, so that it keeps its this when the hub calls it and is one fixed
   * reference for removing. safeParse does not throw on a bad payload but leaves data undefined,
   * which ends in a warning. A valid record with a name outside the allowed list is not dropped:
   * it is written by the fallback logger, so the window cannot create loggers under names of its
   * own.
   */
  readonly #onRendererLog = (_event: RequestEvent, payload: unknown): void => {
    const { data: record } = RendererLogRecordSchema.safeParse(payload);
    if (!record) {
      this.#logger.warn("Received invalid renderer log payload", { payload });
      return;
    }
    const isApproved = ALLOWED_RENDERER_LOGGER_NAMES.includes(record.loggerName);
    if (!isApproved) {
      this.#logger.warn("Received unapproved renderer logger name; routing to fallback logger", {
        loggerName: record.loggerName,
        fallbackLoggerName: FALLBACK_RENDERER_LOGGER,
      });
    }
    const logger = OTelLoggerFactory.getLogger(isApproved ? record.loggerName : FALLBACK_RENDERER_LOGGER);
    // The record's level picks the method to call. Its attributes are spread last and therefore
    // win over the three fields above: a processType among them replaces the record's own.
    logger[record.level](record.message, {
      processType: record.processType,
      rendererTimestamp: record.timestamp,
      rendererLoggerName: record.loggerName,
      ...record.attributes,
    });
  };

  readonly #onRendererReady = (event: RequestEvent): void => {
    this.#logger.debug("Renderer logging IPC ready", { senderId: event.sender.id });
  };
}

/** Dates as ISO 8601. */
export type SentCleanupStats = Record<"oldestFileDate" | "newestFileDate", string | null> &
  Omit<LogCleanupStats, "oldestFileDate" | "newestFileDate">;

const refuse = (error: string) => ({ success: false, error });

/**
 * Gives a run that threw the same shape as a finished one, with the message as the sole entry in
 * errors.
 */
function failedCleanupResult(message: string): LogCleanupResult {
  return { ...emptyCleanupResult(false), endTime: Date.now(), errors: [message] };
}
