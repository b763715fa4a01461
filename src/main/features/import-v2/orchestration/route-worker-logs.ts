/*
 * Replays a worker's log records through the loggers they name, adding the import's id and
 * dropping entries that aren't log records.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { isLogRecord } from "../../../core/workers/worker-result.ts";

/** Writes what the worker of an import logged to the main part's loggers. */
export function routeWorkerLogs(importId: string, records: readonly unknown[]): void {
  for (const record of records.filter(isLogRecord)) {
    const { loggerName, level, message, workerId, workerType, timestamp, attributes } = record;
    const logger = OTelLoggerFactory.getLogger(loggerName || "kestrune.worker.import-v2");
    // An unknown level is logged as an error, so that it can't select a method the logger lacks.
    const known = level === "debug" || level === "info" || level === "warn" ? level : "error";
    // The record's attributes come last and replace fields of the same name.
    logger[known](message, {
      importId,
      poolType: "plugin",
      processType: "worker",
      workerId,
      workerType,
      workerTimestamp: timestamp,
      ...attributes,
    });
  }
}
