/*
 * Forwards named log calls to an OTelCoreLogger, which many adapters can share through
 * existingLogger. The level methods pass message and attributes on unchanged, and trackException
 * builds its record and takes the same path through error. A child adapter wraps a child of the
 * core logger, so the bindings are applied there and not here. The level held on the class is
 * common to all adapters; shouldLog reads it, but the level methods don't check it.
 */
import { NAMED_LOG_LEVELS } from "../../../../shared/logging/named-log-level.ts";
import { LOG_SEVERITIES, type LogLevel, readLogLevelFromEnv } from "./log-level.ts";
import type { LogTransport } from "./log-transport.ts";
import type { LogAttributes, NamedLogger } from "./named-logger.ts";
import { OTelCoreLogger } from "./otel-core-logger.ts";

export interface OTelLoggerAdapterOptions {
  readonly serviceName: string;
  readonly serviceVersion?: string;
  readonly environment?: string;
  readonly level?: LogLevel;
  readonly transports?: readonly LogTransport[];
  readonly scopeName?: string;
  readonly defaultMeta?: LogAttributes;
  readonly existingLogger?: OTelCoreLogger;
}

export interface LogPage {
  readonly logs: readonly LogAttributes[];
  readonly total: number;
  readonly page: number;
  readonly perPage: number;
  readonly hasMore: boolean;
}

/** The logger that a module takes by name. */
export class OTelLoggerAdapter implements NamedLogger {
  /**
   * Read from the environment once, when the class is evaluated. The factory's setLogLevel
   * replaces it later.
   */
  static #globalLevel: LogLevel = readLogLevelFromEnv();

  readonly options: OTelLoggerAdapterOptions;
  readonly scopeName: string;
  readonly otelLogger: OTelCoreLogger;
  readonly transports = new Map<string, LogTransport>();

  constructor(options: OTelLoggerAdapterOptions) {
    this.options = options;
    this.scopeName = options.scopeName ?? options.serviceName;
    // A given core logger is used as it is; level and transports from the options only count here
    // when a new one is built.
    this.otelLogger = options.existingLogger ?? new OTelCoreLogger(options);
  }

  static setGlobalLevel(level: LogLevel): void {
    OTelLoggerAdapter.#globalLevel = level;
  }

  static getGlobalLevel(): LogLevel {
    return OTelLoggerAdapter.#globalLevel;
  }

  static shouldLog(level: string): boolean {
    // An unknown level name gives false before the severity table is asked for an entry it may not
    // have.
    const known = NAMED_LOG_LEVELS.find((named) => named === level);
    if (!known) return false;
    // A level equal to the global one passes, because the ranks may be equal.
    return LOG_SEVERITIES[known].rank <= LOG_SEVERITIES[OTelLoggerAdapter.#globalLevel].rank;
  }

  debug(message: string, attributes?: LogAttributes): void {
    this.otelLogger.debug(message, attributes);
  }

  info(message: string, attributes?: LogAttributes): void {
    this.otelLogger.info(message, attributes);
  }

  warn(message: string, attributes?: LogAttributes): void {
    this.otelLogger.warn(message, attributes);
  }

  error(message: string, attributes?: LogAttributes): void {
    this.otelLogger.error(message, attributes);
  }

  trackException(error: Error): void {
    const thrower = error.stack?.split("\n")[1]?.trim();
    this.error(error.message, {
      error,
      code: { namespace: "exception", ...(thrower && { function: thrower }) },
    });
  }

  /**
   * Leaves this adapter as it was. Newer bindings win in defaultMeta: step 1 followed by step 2
   * gives 2. The scope name is put last for the core logger, so a binding called scopeName can't
   * replace it.
   */
  child(bindings: LogAttributes): OTelLoggerAdapter {
    return new OTelLoggerAdapter({
      ...this.options,
      scopeName: this.scopeName,
      defaultMeta: { ...this.options.defaultMeta, ...bindings },
      existingLogger: this.otelLogger.child({ ...bindings, scopeName: this.scopeName }),
    });
  }

  getScopeName(): string {
    return this.scopeName;
  }

  getOTelLogger(): OTelCoreLogger {
    return this.otelLogger;
  }

  getTransports(): ReadonlyMap<string, LogTransport> {
    return this.transports;
  }

  /** Log files are written, never read back: every page is empty. */
  listLogs(
    _transportId?: string,
    { page = 1, perPage = 100 }: { page?: number; perPage?: number } = {},
  ): LogPage {
    return { logs: [], total: 0, page, perPage, hasMore: false };
  }

  listLogsByRunId(request: {
    transportId?: string;
    runId?: string;
    page?: number;
    perPage?: number;
  }): LogPage {
    // The request doubles as the paging options: a missing page becomes 1 and a missing perPage
    // 100, while runId doesn't affect the result.
    return this.listLogs(request.transportId, request);
  }

  /**
   * JSON.stringify calls this, so an adapter that ends up inside logged data is written in this
   * short form, without its options and core logger.
   */
  toJSON(): LogAttributes {
    return { type: "OTelLoggerAdapter", transports: [...this.transports.keys()] };
  }
}
