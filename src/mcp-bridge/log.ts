import { WorkerLoggerAdapter } from "../../shared/logging/worker-logger-adapter.ts";

const logger = WorkerLoggerAdapter.getLogger("kestrune.worker.mcp-bridge", {
  workerType: "mcp-bridge",
  // Standard output belongs to the protocol.
  stderrLevels: ["debug", "info", "warn", "error"],
});

export function logInfo(message: string, data?: unknown): void {
  logger.info(message, data === undefined ? undefined : { data });
}

export function logFailure(message: string, error?: unknown): void {
  if (error === undefined) logger.error(message);
  else if (error instanceof Error) logger.error(message, { message: error.message, stack: error.stack });
  else logger.error(message, { error });
}
