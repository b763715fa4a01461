import type { NamedLogLevel } from "../../../../shared/logging/named-log-level.ts";
import type { LoggerFactoryOptions } from "./logger-factory-config.ts";

/** What the environment says about this run, before any setting can be read. */
export interface DevelopmentConfig {
  readonly logging: {
    readonly level: NamedLogLevel;
    readonly enableConsole: boolean;
    readonly enableFileLogging: boolean;
  };
}

export function createLoggingConfig(
  { logging }: DevelopmentConfig,
  serviceVersion: string,
): LoggerFactoryOptions {
  return {
    serviceVersion,
    console: { enabled: logging.enableConsole, level: logging.level },
    file: { enabled: logging.enableFileLogging },
  };
}
