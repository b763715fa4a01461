/*
 * Sends a task either to a LanceDB collection operation or through deletion and embedding, and
 * adds the duration to whatever comes back. On the second path one destination is opened, used for
 * deletions first and embedding after, and closed at the end. Errors are turned into results on
 * the way out, except for a cancellation, which is thrown.
 */
import { isHttpError } from "../../../core/errors/http-error.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { CancellationWatch } from "../../../core/workers/cancellation-watch.ts";
import type { CollectionTaskData, EmbedRecordsTask, EmbedTaskData, EmbedTaskResult } from "../embed-task.ts";
import { serializeEmbedWorkerError } from "./classify-embed-worker-error.ts";
import { embedCloudRecords } from "./embed-cloud-records.ts";
import { runCollectionOperation } from "./run-collection-operation.ts";
import { LanceDestination, SemanticDbDestination, type VectorDestination } from "./vector-destination.ts";

/** Does what a worker of the "embed" pool is asked for. Only a cancelled task fails: others tell why they ended. */
export async function runEmbedTask(task: EmbedTaskData, logger: NamedLogger): Promise<EmbedTaskResult> {
  const startedAt = performance.now();
  const result = isOperation(task)
    ? await runCollectionOperation(task, logger)
    : await embedAndDelete(task, logger);
  return { ...result, durationMs: Math.round(performance.now() - startedAt) };
}

/**
 * `in` asks whether the key exists, not whether it has a value. A LanceDB task with `deleteGuids`
 * is therefore handled by `embedAndDelete`, even without records.
 */
function isOperation(task: EmbedTaskData): task is CollectionTaskData {
  return (
    task.vectorStore?.provider === "lancedb" &&
    task.records.length === 0 &&
    !("deleteGuids" in task || "vaultDbPath" in task)
  );
}

async function embedAndDelete(task: EmbedRecordsTask, logger: NamedLogger): Promise<EmbedTaskResult> {
  const { records, deleteGuids = [], vaultDbPath } = task;
  const counts = { embedded: 0, deleted: 0, failed: 0 };
  // Leaves before a store is opened, so an empty task succeeds even without a path.
  if (records.length === 0 && deleteGuids.length === 0 && !vaultDbPath) return counts;
  using watch = new CancellationWatch(task.cancelSignal);
  // Declared outside the `try` so that `finally` can close it; it stays `undefined` if opening
  // throws.
  let destination: VectorDestination | undefined;
  try {
    destination = openDestination(task, logger);
    // First, so that deleted text goes even while the service is away.
    if (deleteGuids.length > 0) {
      counts.deleted = await destination.delete(deleteGuids);
      logger.info("Deleted embeddings for removed blocks", {
        requestedCount: deleteGuids.length,
        deletedCount: counts.deleted,
      });
    }
    if (vaultDbPath) counts.deleted += await destination.deleteMissing(vaultDbPath);
    if (records.length === 0) return counts;
    // The later spread wins, so the zeros for embedding are replaced by the real counts.
    return { ...counts, ...(await embedCloudRecords(task, destination, logger, watch.signal)) };
  } catch (error) {
    // Must come first: otherwise a cancellation would be answered as an ordinary error.
    watch.signal.throwIfAborted();
    if (isHttpError(error) && error.isRateLimited) return { refusal: { retryAfterMs: error.retryAfterMs } };
    return { serializedError: serializeEmbedWorkerError(error) };
  } finally {
    destination?.close();
  }
}

function openDestination(
  { vectorStore, semanticDbPath, records }: EmbedRecordsTask,
  logger: NamedLogger,
): VectorDestination {
  if (vectorStore?.provider === "lancedb") return new LanceDestination(vectorStore, logger);
  if (semanticDbPath) return new SemanticDbDestination(semanticDbPath, logger);
  throw new Error(
    records.length > 0
      ? "Missing semanticDbPath for sqlite-vec embedding task"
      : "Missing semantic DB client",
  );
}
