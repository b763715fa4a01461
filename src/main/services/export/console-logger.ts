/*
 * Builds a logger that puts the first eight characters of the export's id before each message and
 * drops debug messages unless the debug flag is set.
 */
import type { StageLogger } from "../../features/import-v2/framework/stage-logger.ts";

export function createConsoleLogger(exportId: string, debug: boolean): StageLogger {
  const name = `[Export:${exportId.slice(0, 8)}]`;
  return {
    debug: (message, data) => {
      if (debug) console.debug(`${name} ${message}`, data);
    },
    info: (message, data) => console.info(`${name} ${message}`, data),
    warn: (message, data) => console.warn(`${name} ${message}`, data),
    error: (message, error, data) => console.error(`${name} ${message}`, error, data),
  };
}
