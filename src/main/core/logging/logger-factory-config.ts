import { type LogLevel, readLogLevelFromEnv } from "./log-level.ts";

export interface LogFileSettings {
  readonly enabled: boolean;
  readonly retentionDays: number;
}

export interface LoggerFactoryConfig {
  readonly serviceName: string;
  readonly serviceVersion: string;
  readonly environment: "development" | "production" | "test";
  readonly logsDirectory: string;
  readonly console: { readonly enabled: boolean; readonly level: LogLevel; readonly colorize?: boolean };
  readonly file: {
    readonly enabled: boolean;
    readonly levels: Readonly<Record<"error" | "application" | "debug" | "audit", LogFileSettings>>;
    readonly maxSizeMb: number;
    readonly compress: boolean;
  };
  readonly traceContext: { readonly enabled: boolean; readonly includeInConsole: boolean };
}

type FileConfig = LoggerFactoryConfig["file"];

/** What a caller may leave out keeps its default. */
export interface LoggerFactoryOptions
  extends Partial<Omit<LoggerFactoryConfig, "console" | "file" | "traceContext">> {
  readonly console?: Partial<LoggerFactoryConfig["console"]>;
  readonly file?: Partial<Omit<FileConfig, "levels">> & {
    readonly levels?: { readonly [Name in keyof FileConfig["levels"]]?: Partial<LogFileSettings> };
  };
  readonly traceContext?: Partial<LoggerFactoryConfig["traceContext"]>;
}

export const DEFAULT_LOGGER_CONFIG: LoggerFactoryConfig = {
  serviceName: "kestrune",
  serviceVersion: "1.0.0",
  environment: resolveEnvironment(),
  logsDirectory: "",
  console: { enabled: true, level: readLogLevelFromEnv(), colorize: true },
  file: {
    enabled: true,
    levels: {
      error: { enabled: true, retentionDays: 30 },
      application: { enabled: true, retentionDays: 14 },
      debug: { enabled: true, retentionDays: 3 },
      audit: { enabled: true, retentionDays: 7 },
    },
    maxSizeMb: 20,
    compress: true,
  },
  traceContext: { enabled: true, includeInConsole: true },
};

export function mergeLoggerConfig(options: LoggerFactoryOptions): LoggerFactoryConfig {
  const defaults = DEFAULT_LOGGER_CONFIG;
  const levels = defaults.file.levels;
  const given = options.file?.levels;
  return {
    ...defaults,
    ...options,
    console: { ...defaults.console, ...options.console },
    file: {
      ...defaults.file,
      ...options.file,
      levels: {
        error: { ...levels.error, ...given?.error },
        application: { ...levels.application, ...given?.application },
        debug: { ...levels.debug, ...given?.debug },
        audit: { ...levels.audit, ...given?.audit },
      },
    },
    traceContext: { ...defaults.traceContext, ...options.traceContext },
  };
}

export function resolveEnvironment(): LoggerFactoryConfig["environment"] {
  const runMode = process.env.NODE_ENV?.toLowerCase();
  return runMode === "production" || runMode === "test" ? runMode : "development";
}
