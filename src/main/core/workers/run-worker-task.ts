import { parentPort, workerData } from "node:worker_threads";
import { NAMED_LOG_LEVELS } from "../../../../shared/logging/named-log-level.ts";
import type { WorkerLogRecord } from "../../../../shared/logging/worker-log-record.ts";
import { WorkerLoggerAdapter } from "../../../../shared/logging/worker-logger-adapter.ts";
import type { NamedLogger } from "../logging/named-logger.ts";
import type { WorkerPoolPayload } from "./worker-payload.ts";
import type { WorkerResultEnvelope } from "./worker-result.ts";
import type { WorkerThreadData } from "./worker-thread-pool.ts";

/**
 * Does a worker script's work with a logger for it. On a thread of the worker pool each record reaches the main part
 * at once, so that a task that fails or is killed loses none; elsewhere they come with the result.
 */
export async function runWorkerTask<Result>(
  { taskId }: WorkerPoolPayload,
  { loggerName, workerType }: { readonly loggerName: string; readonly workerType: string },
  work: (logger: NamedLogger) => Result | Promise<Result>,
): Promise<WorkerResultEnvelope<Result>> {
  const logger = WorkerLoggerAdapter.getLogger(loggerName, {
    workerId: taskId,
    workerType,
    ...(isHeard() && { streamLevels: NAMED_LOG_LEVELS, onRecord: tellMainPart }),
  });
  const data = await work(logger);
  return { data, _workerLogs: logger.flush() };
}

function isHeard(): boolean {
  return (workerData as Partial<WorkerThreadData> | undefined)?.hearsLogRecords === true;
}

function tellMainPart(record: WorkerLogRecord): void {
  parentPort?.postMessage(record);
}
