/*
 * Turns five environment variables into the settings for logging, with defaults that depend on the
 * run mode.
 */
import type { DevelopmentConfig } from "../../core/logging/create-logging-config.ts";
import { parseEnvBoolean, parseLogLevel } from "../../core/platform/environment-switches.ts";

/** What the environment says about this run's logs. Each call reads it anew. */
export function loadDevelopmentConfig(): DevelopmentConfig {
  const {
    NODE_ENV: runMode,
    KESTRUNE_LOG_LEVEL,
    LOG_LEVEL,
    ENABLE_CONSOLE_LOGS,
    ENABLE_FILE_LOGS,
  } = process.env;
  // `||` lets an empty KESTRUNE_LOG_LEVEL give way to LOG_LEVEL: with "" and "DEBUG" the level is
  // "debug", where `??` would stop at the empty one.
  return {
    logging: {
      level: parseLogLevel(KESTRUNE_LOG_LEVEL || LOG_LEVEL, runMode === "development" ? "info" : "warn"),
      enableConsole: parseEnvBoolean(ENABLE_CONSOLE_LOGS, true),
      enableFileLogging: parseEnvBoolean(ENABLE_FILE_LOGS, runMode !== "test"),
    },
  };
}
