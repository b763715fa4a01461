import { runWorkerTask } from "../main/core/workers/run-worker-task.ts";
import type { WorkerPoolPayload } from "../main/core/workers/worker-payload.ts";
import type { WorkerResultEnvelope } from "../main/core/workers/worker-result.ts";
import {
  type EmbedPersistResult,
  type EmbedPersistTask,
  persistVectors,
} from "../main/services/embeddings/workers/persist-vectors.ts";

/**
 * Writes vectors into a vault's semantic database that something else has made. The workers that embed texts write theirs
 * at once.
 */
export default function embedPersistWorker(
  payload: WorkerPoolPayload<EmbedPersistTask>,
): Promise<WorkerResultEnvelope<EmbedPersistResult>> {
  const names = { loggerName: "kestrune.worker.embed-persist", workerType: "embed-persist" };
  return runWorkerTask(payload, names, (logger) => persistVectors(payload.taskId, payload.data, logger));
}
