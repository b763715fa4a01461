/*
 * Replays a worker's log records in order through the loggers they name, adding which task, pool
 * and thread they came from.
 */
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import type { ReceivedLogRecord } from "./worker-result.ts";

/** Writes what a worker logged to the main part's loggers. */
export function routeWorkerLogs(
  poolType: string,
  taskId: string | undefined,
  records: readonly ReceivedLogRecord[],
): void {
  for (const record of records) {
    const { level, message, loggerName, workerId, workerType, timestamp, attributes } = record;
    // An empty name also falls back to the pool's logger.
    const logger = OTelLoggerFactory.getLogger(loggerName || `kestrune.worker.${poolType}`);
    // A level outside these three, even an unknown one, is written as an error rather than
    // dropped.
    const known = level === "debug" || level === "info" || level === "warn" ? level : "error";
    logger[known](message, {
      taskId,
      poolType,
      processType: "worker",
      workerId,
      workerType,
      workerTimestamp: timestamp,
      ...attributes,
    });
  }
}
