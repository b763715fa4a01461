import { serializeError } from "../../../../../shared/logging/serialize-error.ts";
import type { WorkerLoggerAdapter } from "../../../../../shared/logging/worker-logger-adapter.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ProgressPort } from "./progress-port.ts";

/** The import that this thread works on. */
export interface RunningImport {
  readonly logger: WorkerLoggerAdapter;
  readonly port: ProgressPort;
  readonly lastStage: () => string;
}

let running: RunningImport | undefined;
let isWatching = false;

export function setRunningImport(next: RunningImport | undefined): void {
  running = next;
}

/** Has the main part hear of errors that end the thread, since the import can't answer any more. */
export function watchForCrashes(): void {
  if (isWatching) return;
  isWatching = true;
  process.on("uncaughtExceptionMonitor", (error, origin) => {
    if (!running) return;
    const { logger, port, lastStage } = running;
    port.post({ type: "log-batch", records: logger.flush() });
    port.post({ type: "crash-signal", lastStage: lastStage(), reason: origin, error: serializeError(error) });
  });
  process.on("unhandledRejection", (reason) => {
    throw toUnhandledWorkerRejectionError(reason);
  });
}

/** Adds what the modules of this thread log to the log of the running import. */
export function logModulesToRunningImport(): void {
  const logger = OTelLoggerFactory.getInstance().getBaseLogger();
  logger.clearTransports();
  logger.addTransport({
    level: "debug",
    log({ level, message, attributes }) {
      const known = level === "debug" || level === "info" || level === "warn" ? level : "error";
      running?.logger.log(known, message, attributes);
    },
  });
}

export function toUnhandledWorkerRejectionError(reason: unknown): Error {
  if (reason instanceof Error) return reason;
  const { message, name, type, stack, code } = serializeError(reason);
  const error = new Error(message || "Unhandled worker rejection");
  error.name = name ?? (type || "UnhandledRejectionError");
  if (stack) error.stack = stack;
  return code === undefined ? error : Object.assign(error, { code });
}
