/*
 * Passes an embedding task to runEmbedTask inside runWorkerTask, which supplies the logger and
 * makes the result envelope.
 */
import { runWorkerTask } from "../main/core/workers/run-worker-task.ts";
import type { WorkerPoolPayload } from "../main/core/workers/worker-payload.ts";
import type { WorkerResultEnvelope } from "../main/core/workers/worker-result.ts";
import type { EmbedTaskData, EmbedTaskResult } from "../main/services/embeddings/embed-task.ts";
import { runEmbedTask } from "../main/services/embeddings/workers/run-embed-task.ts";

/** Embeds texts with a service on the internet, and looks after collections of vectors. */
export default function embedWorker(
  payload: WorkerPoolPayload<EmbedTaskData>,
): Promise<WorkerResultEnvelope<EmbedTaskResult>> {
  // The wrapper gets the whole payload, the task itself only its data and the logger.
  return runWorkerTask(payload, { loggerName: "kestrune.worker.embed", workerType: "embed" }, (logger) =>
    runEmbedTask(payload.data, logger),
  );
}
