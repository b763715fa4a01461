/*
 * Passes one Gemma task per call to `runGemmaTask` and returns its result in the envelope of the
 * pool workers. This function keeps no state of its own: whatever lasts between calls lives in the
 * modules below it.
 */
import { runWorkerTask } from "../main/core/workers/run-worker-task.ts";
import type { WorkerPoolPayload } from "../main/core/workers/worker-payload.ts";
import type { WorkerResultEnvelope } from "../main/core/workers/worker-result.ts";
import type {
  LocalGemmaTask,
  LocalGemmaTaskResult,
} from "../main/services/local-models/gemma/local-gemma-task.ts";
import { runGemmaTask } from "../main/services/local-models/gemma/run-gemma-task.ts";

/** Holds conversations with a Gemma model on this machine, which stays loaded between the answers. */
export default function localGemmaWorker(
  payload: WorkerPoolPayload<LocalGemmaTask>,
): Promise<WorkerResultEnvelope<LocalGemmaTaskResult>> {
  const names = { loggerName: "kestrune.worker.local-gemma", workerType: "localGemma" };
  // Data comes before the id here, while `runGraphTask` takes them the other way round.
  return runWorkerTask(payload, names, (logger) => runGemmaTask(payload.data, payload.taskId, logger));
}
