/*
 * Writes messages to the console with their level in front; the orchestrator falls back on it when
 * its configuration has no logger factory.
 */
import type { StageLogger } from "../framework/stage-logger.ts";

export const consoleStageLogger: StageLogger = {
  debug: (message, attributes = {}) => console.debug(`[DEBUG] ${message}`, attributes),
  info: (message, attributes = {}) => console.info(`[INFO] ${message}`, attributes),
  warn: (message, attributes = {}) => console.warn(`[WARN] ${message}`, attributes),
  error: (message, error, attributes = {}) => console.error(`[ERROR] ${message}`, error, attributes),
};
