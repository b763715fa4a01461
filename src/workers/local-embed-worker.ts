/*
 * Passes texts to the embedding task and returns its result in the envelope of the pool workers.
 * `runWorkerTask` gets the whole payload and supplies the logger.
 */
import { runWorkerTask } from "../main/core/workers/run-worker-task.ts";
import type { WorkerPoolPayload } from "../main/core/workers/worker-payload.ts";
import type { WorkerResultEnvelope } from "../main/core/workers/worker-result.ts";
import type { LocalEmbedResult, LocalEmbedTask } from "../main/services/embeddings/local-embed-task.ts";
import { runLocalEmbedTask } from "../main/services/embeddings/workers/run-local-embed-task.ts";

/** Embeds texts with a model on this machine, which stays loaded between tasks. */
export default function localEmbedWorker(
  payload: WorkerPoolPayload<LocalEmbedTask>,
): Promise<WorkerResultEnvelope<LocalEmbedResult>> {
  const names = { loggerName: "kestrune.worker.local-embed", workerType: "localEmbed" };
  // The work sees only its data, the task's id and the logger, so the rest of the payload has to
  // be dealt with in `runWorkerTask`.
  return runWorkerTask(payload, names, (logger) => runLocalEmbedTask(payload.data, payload.taskId, logger));
}
