/*
 * Passes one utility task per call to `runUtilityTask` and returns its result in the envelope of
 * the pool workers. This function holds no state, so the model that stays loaded is kept by the
 * modules below it.
 */
import { runWorkerTask } from "../main/core/workers/run-worker-task.ts";
import type { WorkerPoolPayload } from "../main/core/workers/worker-payload.ts";
import type { WorkerResultEnvelope } from "../main/core/workers/worker-result.ts";
import { runUtilityTask } from "../main/services/local-models/utility/worker/run-utility-task.ts";
import type {
  UtilityTask,
  UtilityTaskResult,
} from "../main/services/local-models/utility/worker/utility-task.ts";

/** Does short text tasks with a model on this machine, which stays loaded between them. */
export default function localUtilityWorker(
  payload: WorkerPoolPayload<UtilityTask>,
): Promise<WorkerResultEnvelope<UtilityTaskResult>> {
  const names = { loggerName: "kestrune.worker.local-utility", workerType: "localUtility" };
  // The logger exists only inside `runWorkerTask`, which is why the work is handed over as a
  // callback.
  return runWorkerTask(payload, names, (logger) => runUtilityTask(payload.data, payload.taskId, logger));
}
