/*
 * Runs one export in a worker thread of its own. The task goes in as workerData. Progress and log
 * lines come back as messages and go to the listener at once, while the result message is only
 * kept. Once the thread has exited, the kept result is returned, or the failure thrown.
 */
import { Worker } from "node:worker_threads";
import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import type { StageLogger } from "../../features/import-v2/framework/stage-logger.ts";
import type { ExportResult } from "./pipeline/export-result.ts";
import type { ExportLogLine, ExportMessage, ExportTask } from "./pipeline/export-task.ts";

/** Rows live for a moment. With more room for them, the thread would only grow. */
const RESOURCE_LIMITS = { maxYoungGenerationSizeMb: 24 };

export interface ExportListener {
  readonly logger: StageLogger;
  readonly onProgress: (percent: number, message: string) => void;
}

/** Settles only when the thread has ended, so that nobody works in the export's folder any more. */
export async function runExportThread(
  task: ExportTask,
  { logger, onProgress }: ExportListener,
): Promise<ExportResult> {
  const thread = new Worker(locateWorkerScript("export-worker.ts"), {
    workerData: task,
    resourceLimits: RESOURCE_LIMITS,
  });
  let result: ExportResult | undefined;
  let failure: unknown;
  thread.on("message", (message: ExportMessage) => {
    if (message.type === "progress") onProgress(message.percent, message.message);
    else if (message.type === "log") writeLine(logger, message);
    else result = message.result;
  });
  // Without this listener, Node would throw the worker's error in the main thread as an unhandled
  // event.
  thread.on("error", (error) => {
    failure = error;
  });
  const exitCode = await new Promise<number>((resolve) => thread.once("exit", resolve));
  // A kept result wins over an error. The exit code is told only when there is neither.
  if (result) return result;
  throw failure ?? new Error(`The export's thread ended with exit code ${exitCode}`);
}

function writeLine(logger: StageLogger, { level, message, error, attributes }: ExportLogLine): void {
  if (level === "error") logger.error(message, error, attributes);
  else logger[level](message, attributes);
}
