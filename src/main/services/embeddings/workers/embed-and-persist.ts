/*
 * Carries out a local embedding task: it drops texts that already have vectors, embeds the rest in
 * batches, writes them to LanceDB or a sqlite-vec database, and then deletes the vectors of
 * removed blocks. One object of counts is passed through all steps and changed in place, so the
 * answer is right up to the point where a step failed or was cancelled. Cancellation is only
 * noticed at the checks between steps; a running embedding or write is finished first.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { isCancelled } from "../../../core/workers/cancellation-watch.ts";
import { chunksOf } from "../../../libs/chunks-of.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { SemanticVectorRecord } from "../../vectors/workers/semantic-vector-record.ts";
import type { LocalEmbedPersistResult, LocalEmbedPersistTask } from "../local-embed-task.ts";
import { serializeEmbedWorkerError } from "./classify-embed-worker-error.ts";
import { countRecords, findUnembedded } from "./find-unembedded.ts";
import type { LocalEmbedModelContext } from "./local-embed-model.ts";
import type { LocalEmbedModels } from "./local-embed-models.ts";
import { LanceDestination, SemanticDbDestination, type VectorDestination } from "./vector-destination.ts";

/**
 * The first and last count records, not texts; one text can stand for several records.
 */
interface Counts {
  embedded: number;
  deleted: number;
  failed: number;
}

const DEFAULT_BATCH_SIZE = 64;

/**
 * Embeds records with a local model and writes them, and takes removed blocks out of the vector store. A cancelled task
 * counts what it has not written as failed.
 */
export async function embedAndPersist(
  task: LocalEmbedPersistTask,
  taskId: string,
  models: LocalEmbedModels,
  logger: NamedLogger,
): Promise<LocalEmbedPersistResult> {
  const startedAt = performance.now();
  const { records = [], deleteGuids = [], modelKey, modelPath, gpuLayers, cancelSignal } = task;
  const counts: Counts = { embedded: 0, deleted: 0, failed: 0 };
  // A function, so that each log line and answer gets the counts and the time as they are at that
  // moment.
  const outcome = () => ({ ...counts, durationMs: Math.round(performance.now() - startedAt) });
  const answer = (): LocalEmbedPersistResult => ({ kind: "embed-and-persist", ...outcome() });
  logger.info("Local embed-and-persist task received", {
    taskId,
    ...namesOfStore(task),
    recordCount: records.length,
    deleteCount: deleteGuids.length,
    modelKey,
  });
  // Leaves before a store is chosen, so an empty task succeeds even if it names none.
  if (records.length === 0 && deleteGuids.length === 0) return answer();
  if (isCancelled(cancelSignal)) {
    logger.info("Local embed-and-persist task cancelled before DB connect", { taskId });
    counts.failed = records.length;
    return answer();
  }
  // Stands outside the try: a task without a usable store rejects, whereas a store that fails to
  // open comes back as a serializedError.
  const openDestination = chooseDestination(task, logger);
  let destination: VectorDestination | undefined;
  try {
    const opened = openDestination();
    destination = opened;
    if (records.length > 0) {
      // Another writer may have kept the database busy meanwhile.
      if (isCancelled(cancelSignal)) {
        logger.info("Local embed-and-persist task cancelled before model load", { taskId });
        counts.failed = records.length;
        return answer();
      }
      // The model is needed only for records, so a task that merely deletes never asks for it.
      await models.withModel(modelPath, gpuLayers, logger, (model) =>
        embedAndPersistRecords(task, model, opened, counts, logger),
      );
    }
    // Not reached when embedding throws. After a cancellation it is reached, and deleteVectors
    // then checks the signal itself.
    if (deleteGuids.length > 0) await deleteVectors(task, opened, counts, logger);
    logger.info("Local embed-and-persist task completed", { taskId, ...outcome() });
    return answer();
  } catch (error) {
    logger.error("Local embed-and-persist task failed", { taskId, error: messageOf(error), ...outcome() });
    return { ...answer(), serializedError: serializeEmbedWorkerError(error) };
  } finally {
    // Still undefined if opening the store threw.
    destination?.close();
  }
}

/**
 * LanceDB goes first even when a semanticDbPath is given as well. Returns a function, so that
 * choosing can fail apart from opening.
 */
function chooseDestination(
  { vectorStore, semanticDbPath }: LocalEmbedPersistTask,
  logger: NamedLogger,
): () => VectorDestination {
  if (vectorStore?.provider === "lancedb") return () => new LanceDestination(vectorStore, logger);
  if (semanticDbPath) return () => new SemanticDbDestination(semanticDbPath, logger);
  throw new Error("Missing semanticDbPath for sqlite-vec local embedding task");
}

/** A batch that fails is passed over, unless it is the last. */
async function embedAndPersistRecords(
  task: LocalEmbedPersistTask,
  model: LocalEmbedModelContext,
  destination: VectorDestination,
  counts: Counts,
  logger: NamedLogger,
): Promise<void> {
  const { modelKey, cancelSignal } = task;
  const texts = await findUnembedded(task.records ?? [], destination, modelKey);
  // The size counts texts, and 0 falls back to the default as a missing size does. 130 texts make
  // batches of 64, 64 and 2.
  const batches = [...chunksOf(texts, task.batchSize || DEFAULT_BATCH_SIZE)];
  const totalBatches = batches.length;
  for (const [index, batch] of batches.entries()) {
    const batchNum = index + 1;
    // Counts from this batch to the end. With batches of 64, 64 and 2 texts of one record each,
    // the second batch has 66 remaining.
    const remainingRecords = countRecords(batches.slice(index).flat());
    // Nothing of the current batch has been counted when this is called, so its records are added
    // to the failed ones just once.
    const stop = (place: string, details: Record<string, number> = { batchNum, remainingRecords }) => {
      counts.failed += remainingRecords;
      logger.info(`Local embed ${place}`, details);
    };
    if (isCancelled(cancelSignal))
      return stop("batch loop cancelled before next batch", { remainingRecords });
    try {
      const vectors: SemanticVectorRecord[] = [];
      for (const { text, records } of batch) {
        if (isCancelled(cancelSignal)) return stop("record loop cancelled before next record");
        const embedding = await model.embedNormalized(text, logger);
        // Each record of a text gets the same embedding: a text shared by three records is
        // embedded once and gives three vectors.
        vectors.push(...records.map((record) => ({ ...record, embedding })));
      }
      // The last chance to cancel the batch; the vectors made for it are dropped unwritten.
      if (isCancelled(cancelSignal)) return stop("batch cancelled before upsert");
      const { upsertedCount, failedCount } = await destination.write(vectors, modelKey);
      counts.embedded += upsertedCount;
      counts.failed += failedCount;
      logger.info(`Batch ${batchNum}/${totalBatches} complete`, {
        event: "embed-batch",
        batchNum,
        totalBatches,
        batchEmbedded: upsertedCount,
        batchFailed: failedCount,
        totalEmbedded: counts.embedded,
        ...namesOfStore(task),
      });
    } catch (error) {
      // The whole batch counts as failed, in records, while the logged batchSize is in texts.
      counts.failed += countRecords(batch);
      logger.error(`Batch ${batchNum}/${totalBatches} failed`, {
        error: messageOf(error),
        batchSize: batch.length,
      });
      // If the first of three batches fails, the task still completes and only the failed count
      // shows it. If the third fails, the error reaches the answer and the deletions are skipped.
      if (batchNum === totalBatches) throw error;
    }
  }
}

async function deleteVectors(
  task: LocalEmbedPersistTask,
  destination: VectorDestination,
  counts: Counts,
  logger: NamedLogger,
): Promise<void> {
  const { deleteGuids = [], cancelSignal } = task;
  const requestedCount = deleteGuids.length;
  // Skipped deletions don't count as failed; deleted simply stays 0.
  if (isCancelled(cancelSignal)) {
    logger.info("Skipping deleteGuids after local embed cancellation", { requestedCount });
    return;
  }
  counts.deleted = await destination.delete(deleteGuids);
  logger.info("Deleted embeddings for removed blocks", {
    requestedCount,
    deletedCount: counts.deleted,
    ...namesOfStore(task),
  });
}

function namesOfStore({ vectorStore }: LocalEmbedPersistTask) {
  return {
    vectorStoreProvider: vectorStore?.provider ?? "sqlite-vec",
    vectorCollection: vectorStore?.collectionName,
  };
}
