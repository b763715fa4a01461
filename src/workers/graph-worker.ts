/*
 * Runs one graph projection per call. `runWorkerTask` takes the whole payload and supplies the
 * logger, while `runGraphTask` sees only the task's id, its data and that logger. The result comes
 * back in the envelope that the other pool workers use too.
 */
import { runWorkerTask } from "../main/core/workers/run-worker-task.ts";
import type { WorkerPoolPayload } from "../main/core/workers/worker-payload.ts";
import type { WorkerResultEnvelope } from "../main/core/workers/worker-result.ts";
import type { GraphProjectionResult } from "../main/services/graph/projection/graph-projection-payload.ts";
import { type GraphTaskData, runGraphTask } from "../main/services/graph/projection/run-graph-task.ts";

/** Brings a vault's entity graph in line with its blocks. */
export default function graphWorker(
  payload: WorkerPoolPayload<GraphTaskData>,
): Promise<WorkerResultEnvelope<GraphProjectionResult>> {
  const names = { loggerName: "kestrune.worker.graph", workerType: "graph" };
  return runWorkerTask(payload, names, (logger) => runGraphTask(payload.taskId, payload.data, logger));
}
