import { parentPort } from "node:worker_threads";
import { sanitizeAttributes } from "../../../../shared/logging/clone-safe.ts";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";

/** Has the main part write what the modules of this thread log, instead of the thread's console. */
export function forwardLogs(loggerName: string): void {
  const logger = OTelLoggerFactory.getInstance().getBaseLogger();
  logger.clearTransports();
  logger.addTransport({
    level: "debug",
    log: ({ attributes, timestamp, level, message }) =>
      parentPort?.postMessage({
        timestamp,
        level,
        message,
        loggerName,
        attributes: sanitizeAttributes(attributes),
      }),
  });
}
