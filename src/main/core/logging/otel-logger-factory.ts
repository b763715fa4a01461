/*
 * Wires named adapters, a shared base logger, the log files and a console output together in one
 * factory per process. A logger can be taken before initialize: the base logger is then built from
 * the default settings without files, and one adapter is kept per name. Initialize merges the
 * options, opens the files, adds them to the core loggers that exist and swaps the base logger's
 * console, so adapters already handed out go on working. Cleanup detaches all outputs and permits
 * another initialize, but adapters taken before it keep pointing to the old, emptied base logger.
 */
import { getCommonUserPath } from "../platform/common-user-path.ts";
import { consoleLineFormat, legacyConsoleFormat } from "./console-line-format.ts";
import { createFileTransports } from "./file-transports.ts";
import type { LogLevel } from "./log-level.ts";
import type { LogTransport } from "./log-transport.ts";
import {
  DEFAULT_LOGGER_CONFIG,
  type LoggerFactoryOptions,
  mergeLoggerConfig,
} from "./logger-factory-config.ts";
import { OTelCoreLogger } from "./otel-core-logger.ts";
import { OTelLoggerAdapter } from "./otel-logger-adapter.ts";
import { SafeConsoleTransport } from "./safe-console-transport.ts";

export interface LegacyLoggerConfig {
  readonly subsystemName: string;
  readonly console?: { readonly enabled?: boolean; readonly level?: LogLevel };
  readonly file?: { readonly enabled?: boolean };
}

export interface LoggerInstanceMetrics {
  readonly totalLoggers: number;
  readonly fileLoggers: number;
  readonly enhancedLoggers: number;
  readonly loggerNames: readonly string[];
  /** Bytes of heap in use. */
  readonly memoryUsage: number;
}

/**
 * Hands out every logger of the process by its dotted name. All of them write through one base logger, so a
 * logger taken while modules load reaches the log files as soon as the start-up has opened them.
 */
export class OTelLoggerFactory {
  static #instance: OTelLoggerFactory | undefined;

  /** Levels by dotted name or by the beginning of one. */
  readonly levelOverrides = new Map<string, LogLevel>();
  /**
   * Replaced as a whole and not changed in place, since it starts out as the shared defaults.
   * Cleanup doesn't reset it.
   */
  #config = DEFAULT_LOGGER_CONFIG;
  #initialized = false;
  #sharedTransports: LogTransport[] = [];
  #baseLogger: OTelCoreLogger | undefined;
  /**
   * These share the base logger, so work on outputs goes through the core loggers and not through
   * this map.
   */
  readonly #adapters = new Map<string, OTelLoggerAdapter>();
  /**
   * Holds the loggers from createLegacyLogger, each with its own list of outputs.
   */
  readonly #loggers = new Map<string, OTelCoreLogger>();

  static getInstance(): OTelLoggerFactory {
    OTelLoggerFactory.#instance ??= new OTelLoggerFactory();
    return OTelLoggerFactory.#instance;
  }

  static initialize(options: LoggerFactoryOptions = {}): OTelLoggerFactory {
    const factory = OTelLoggerFactory.getInstance();
    factory.initializeInstance(options);
    return factory;
  }

  static getLogger(name: string): OTelLoggerAdapter {
    return OTelLoggerFactory.getInstance().getOrCreateLogger(name);
  }

  /** Changes what the console shows. The files keep their levels. */
  static setLogLevel(level: LogLevel): void {
    OTelLoggerFactory.getInstance().#setConsoleLevel(level);
    OTelLoggerFactory.getLogger("kestrune.services.logging").info(`Console log level set to: ${level}`);
  }

  static hasLogger(name: string): boolean {
    const factory = OTelLoggerFactory.getInstance();
    return factory.#adapters.has(name) || factory.#loggers.has(name);
  }

  static getInstanceMetrics(): LoggerInstanceMetrics {
    return OTelLoggerFactory.getInstance().getInstanceMetricsInternal();
  }

  initializeInstance(options: LoggerFactoryOptions): void {
    // A repeated call is ignored together with its options until cleanup clears the flag.
    if (this.#initialized) return;
    const config = mergeLoggerConfig(options);
    // An empty directory falls back to the user's log folder too, as a missing one does.
    this.#config = { ...config, logsDirectory: config.logsDirectory || getCommonUserPath("logs") };
    // Loggers taken while modules loaded don't know the version yet.
    for (const logger of this.#everyCoreLogger()) logger.serviceVersion = config.serviceVersion;
    // Needs the new settings in place, because it reads the folder, environment and file options
    // from them.
    this.createSharedTransports();
    // Set last: if opening the files throws, initialize can be called again.
    this.#initialized = true;
  }

  createSharedTransports(): void {
    const { file, logsDirectory, environment } = this.#config;
    this.#sharedTransports = file.enabled
      ? createFileTransports({ ...file, logsDirectory, environment })
      : [];
    this.backfillSharedTransports();
    this.reconcileBaseLoggerConsole();
  }

  /** Gives the log files to the loggers that exist already. */
  backfillSharedTransports(): void {
    for (const logger of this.#everyCoreLogger()) {
      for (const transport of this.#sharedTransports) logger.addTransport(transport);
    }
  }

  /** Replaces the console output made from the defaults, under loggers that stay the same. */
  reconcileBaseLoggerConsole(): void {
    const base = this.#baseLogger;
    // Without a base logger there is nothing to swap; createBaseLogger will read the current
    // settings when it is first needed.
    if (!base) return;
    // consolesOf returns a new array, so removing outputs doesn't disturb the loop.
    for (const transport of consolesOf(base)) base.removeTransport(transport);
    const console = this.createConsoleTransport();
    if (console) base.addTransport(console);
  }

  createConsoleTransport(): SafeConsoleTransport | undefined {
    const { console, environment } = this.#config;
    if (!console.enabled) return undefined;
    // An explicit choice wins in any environment. Left open, "development" gets colours and
    // "production" doesn't.
    const colorize = console.colorize ?? environment !== "production";
    return new SafeConsoleTransport({ level: console.level, format: consoleLineFormat({ colorize }) });
  }

  getOrCreateLogger(name: string): OTelLoggerAdapter {
    const known = this.#adapters.get(name);
    // The first call for a name settles its adapter; later calls get the same object with the
    // options of that time.
    if (known) return known;
    const base = this.getBaseLogger();
    const { serviceName, serviceVersion, environment } = this.#config;
    const adapter = new OTelLoggerAdapter({
      serviceName,
      serviceVersion,
      environment,
      level: this.getEffectiveLevel(name),
      transports: base.transports,
      existingLogger: base,
    });
    this.#adapters.set(name, adapter);
    return adapter;
  }

  getBaseLogger(): OTelCoreLogger {
    // Built once on first use, with the files that are open by then. Files opened later arrive
    // through backfillSharedTransports.
    this.#baseLogger ??= this.createBaseLogger();
    return this.#baseLogger;
  }

  createBaseLogger(): OTelCoreLogger {
    const console = this.createConsoleTransport();
    return this.#createCoreLogger(this.#config.serviceName, [
      ...(console ? [console] : []),
      ...this.#sharedTransports,
    ]);
  }

  getEffectiveLevel(name: string): LogLevel {
    // For "a.b.c" this tries "a.b.c", "a.b" and "a", so the longest match wins. At "a" lastIndexOf
    // gives -1, which Math.max turns into 0, and the empty prefix ends the loop. A bare -1 would
    // make slice cut off single characters instead.
    for (let prefix = name; prefix; prefix = prefix.slice(0, Math.max(prefix.lastIndexOf("."), 0))) {
      const level = this.levelOverrides.get(prefix);
      if (level) return level;
    }
    return this.#config.console.level;
  }

  /** A logger with a console output of its own, held under its subsystem's name. */
  createLegacyLogger({ subsystemName, console, file }: LegacyLoggerConfig): OTelCoreLogger {
    // Copied, because the unshift below would otherwise put the console among the shared files.
    // Only an explicit false leaves the files out.
    const transports: LogTransport[] = file?.enabled === false ? [] : [...this.#sharedTransports];
    if (console?.enabled !== false) {
      const level = console?.level ?? this.#config.console.level;
      transports.unshift(new SafeConsoleTransport({ level, format: legacyConsoleFormat }));
    }
    const logger = this.#createCoreLogger(subsystemName, transports);
    // Being in this map is what lets level changes and cleanup reach the logger. A second one
    // under the same name takes its place.
    this.#loggers.set(subsystemName, logger);
    return logger;
  }

  getInstanceMetricsInternal(): LoggerInstanceMetrics {
    // A name held in both maps counts once.
    const loggerNames = [...new Set([...this.#loggers.keys(), ...this.#adapters.keys()])];
    // fileLoggers counts core loggers: ten adapters over one base logger add 1 to it and 10 to
    // totalLoggers.
    return {
      totalLoggers: loggerNames.length,
      fileLoggers: this.#config.file.enabled ? this.#everyCoreLogger().length : 0,
      enhancedLoggers: 0,
      loggerNames,
      memoryUsage: process.memoryUsage().heapUsed,
    };
  }

  /** Ends all logging at once; resolves when the last lines are on disk. */
  async cleanup(): Promise<void> {
    // Kept aside because the field is emptied before the files are closed.
    const files = this.#sharedTransports;
    // Detaching comes first, so that no logger hands a line to a file that is closing. Everything
    // up to the await runs in one go, and a logger taken meanwhile already belongs to the new
    // state.
    for (const logger of this.#everyCoreLogger()) logger.clearTransports();
    this.#baseLogger = undefined;
    this.#loggers.clear();
    this.#adapters.clear();
    this.#sharedTransports = [];
    this.#initialized = false;
    await Promise.all(files.map((file) => file.close?.()));
  }

  #setConsoleLevel(level: LogLevel): void {
    // Consoles created later read their level here, and so does getEffectiveLevel for names
    // without an override.
    this.#config = { ...this.#config, console: { ...this.#config.console, level } };
    OTelLoggerAdapter.setGlobalLevel(level);
    // Changes the existing outputs in place, including the consoles of legacy loggers that had a
    // level of their own.
    for (const transport of this.#everyCoreLogger().flatMap(consolesOf)) transport.level = level;
  }

  #everyCoreLogger(): OTelCoreLogger[] {
    // Doesn't create the base logger, so cleanup and metrics leave an unused factory as it is.
    return [...(this.#baseLogger ? [this.#baseLogger] : []), ...this.#loggers.values()];
  }

  #createCoreLogger(serviceName: string, transports: LogTransport[]): OTelCoreLogger {
    const { serviceVersion, environment } = this.#config;
    // Debug lets through all that the most detailed files take; the outputs narrow it down by
    // their own levels.
    return new OTelCoreLogger({
      serviceName,
      serviceVersion,
      environment,
      level: "debug",
      instrumentationScope: { name: "otel-logger-factory", version: "2.0.0" },
      transports,
    });
  }
}

/**
 * Tells consoles from files by class, so level changes and swaps leave the files untouched.
 */
function consolesOf(logger: OTelCoreLogger): SafeConsoleTransport[] {
  return logger.transports.filter((transport) => transport instanceof SafeConsoleTransport);
}
