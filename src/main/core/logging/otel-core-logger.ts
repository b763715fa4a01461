/*
 * Sends a log call to the transports whose level lets it through. A call first passes the logger's
 * own level, then the level of each transport; if any remain, one entry is built from bindings,
 * call data and trace context, given its OpenTelemetry record, and handed to each of them. The set
 * of transports is shared by reference between a logger and its children, while bindings belong to
 * one logger.
 */
import { activeTraceContext } from "./active-trace-context.ts";
import { shortLineFormat } from "./console-line-format.ts";
import { type LogLevel, passesLevel } from "./log-level.ts";
import type { LogEntry, LogTransport } from "./log-transport.ts";
import type { LogAttributes } from "./named-logger.ts";
import { formatOtelRecord, type InstrumentationScope } from "./otel-log-record.ts";
import { SafeConsoleTransport } from "./safe-console-transport.ts";

export interface OTelCoreLoggerOptions {
  readonly serviceName: string;
  readonly serviceVersion?: string;
  readonly environment?: string;
  readonly instrumentationScope?: InstrumentationScope;
  /** Nothing less severe passes, whatever the transports would take. */
  readonly level?: LogLevel;
  /** Without any given, the logger writes to the console; an empty list keeps it silent. */
  readonly transports?: readonly LogTransport[];
}

/** One logger over a set of transports, which it shares with its children. */
export class OTelCoreLogger {
  readonly serviceName: string;
  serviceVersion: string | undefined;
  readonly environment: string;
  readonly instrumentationScope: InstrumentationScope;
  readonly #level: LogLevel | undefined;
  #transports = new Set<LogTransport>();
  #bindings: LogAttributes = {};

  constructor(options: OTelCoreLoggerOptions) {
    this.serviceName = options.serviceName;
    this.serviceVersion = options.serviceVersion;
    // The fallbacks use ??, so they apply to a missing value only.
    this.environment = options.environment ?? process.env.NODE_ENV ?? "development";
    this.instrumentationScope = options.instrumentationScope ?? {
      name: "otel-core-logger",
      version: "1.0.0",
    };
    this.#level = options.level;
    const transports = options.transports ?? [new SafeConsoleTransport({ level: options.level ?? "info" })];
    for (const transport of transports) this.addTransport(transport);
  }

  get transports(): readonly LogTransport[] {
    // A copy, so changing the result does not touch the shared set.
    return [...this.#transports];
  }

  log(level: string, message: string, meta?: LogAttributes): void {
    if (this.#level && !passesLevel(level, this.#level)) return;
    // A transport without a level counts as "info". The logger's level comes first: with "warn"
    // there, an info call ends above even if a transport would take "debug".
    const takers = this.transports.filter((transport) => passesLevel(level, transport.level ?? "info"));
    if (takers.length === 0) return;
    // Later fields win: the call's meta over the bindings, and the active trace over both.
    const entry: LogEntry = {
      timestamp: new Date().toISOString(),
      level,
      message,
      attributes: { ...this.#bindings, ...meta, ...activeTraceContext() },
    };
    // Adds the record and its text to the entry, so it must run before the transports see it. The
    // logger itself serves as the config, through its public serviceName, serviceVersion,
    // environment and instrumentationScope.
    formatOtelRecord(entry, this);
    for (const transport of takers) transport.log(entry);
  }

  debug(message: string, meta?: LogAttributes): void {
    this.log("debug", message, meta);
  }

  info(message: string, meta?: LogAttributes): void {
    this.log("info", message, meta);
  }

  warn(message: string, meta?: LogAttributes): void {
    this.log("warn", message, meta);
  }

  error(message: string, meta?: LogAttributes): void {
    this.log("error", message, meta);
  }

  verbose(message: string, meta?: LogAttributes): void {
    this.log("verbose", message, meta);
  }

  silly(message: string, meta?: LogAttributes): void {
    this.log("silly", message, meta);
  }

  /** A logger over the same transports, whose every entry also carries these fields. */
  child(meta: LogAttributes): OTelCoreLogger {
    // The empty list keeps the constructor from making a console transport. The parent's set is
    // then put in its place, so adding, removing or clearing transports on either logger affects
    // both.
    const child = new OTelCoreLogger({
      serviceName: typeof meta.scopeName === "string" ? meta.scopeName : this.serviceName,
      serviceVersion: this.serviceVersion,
      environment: this.environment,
      instrumentationScope: this.instrumentationScope,
      level: this.#level,
      transports: [],
    });
    child.#transports = this.#transports;
    // On a shared key the child's value wins. A textual scopeName becomes the service name and
    // also stays among the fields.
    child.#bindings = { ...this.#bindings, ...meta };
    return child;
  }

  addTransport(transport: LogTransport): void {
    const target = transport instanceof SafeConsoleTransport ? "console" : "other";
    // A format already present is kept, so a transport added to several loggers shows the service
    // name of the first.
    transport.format ??= shortLineFormat(this.serviceName, target);
    this.#transports.add(transport);
  }

  removeTransport(transport: LogTransport): void {
    this.#transports.delete(transport);
  }

  clearTransports(): void {
    this.#transports.clear();
  }

  /** Keeps a logger inside logged data short. */
  toJSON(): LogAttributes {
    const { serviceName, serviceVersion, environment } = this;
    return { type: "OTelCoreLogger", serviceName, serviceVersion, environment };
  }
}
