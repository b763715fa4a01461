/*
 * Runs one maintenance or search operation on a vector collection and turns its outcome into a
 * task result. The kind of task is told by which property it has, and each kind answers with
 * fields of its own. Errors end in runCollectionOperation, which logs them and answers an empty
 * object, so a caller recognises failure by the missing fields.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { CancellationWatch } from "../../../core/workers/cancellation-watch.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { forgetSemanticTexts } from "../../vectors/semantic/forget-semantic-texts.ts";
import {
  type LanceCollection,
  lanceCountByDatastore,
  lanceDeleteByDatastoreId,
  lanceDeleteCollection,
  lanceForgetTexts,
  lanceGetCollection,
  lanceListDatastoreIds,
  lanceOptimize,
  lanceQuery,
} from "../../vectors/workers/lance-operations.ts";
import type { CollectionTaskData, EmbedTaskResult } from "../embed-task.ts";

/** A failed operation answers nothing. */
export async function runCollectionOperation(
  task: CollectionTaskData,
  logger: NamedLogger,
): Promise<EmbedTaskResult> {
  const { rootPath, collectionName } = task.vectorStore;
  try {
    return await operate(task, { rootPath, collectionName, logger });
  } catch (error) {
    logger.warn("An operation on a vector collection failed", { collectionName, error: messageOf(error) });
    return {};
  }
}

/**
 * The first property that matches decides. Only its presence counts: a key set to false or
 * undefined would still choose its branch.
 */
async function operate(task: CollectionTaskData, collection: LanceCollection): Promise<EmbedTaskResult> {
  if ("queryEmbedding" in task) {
    const queryResults = await lanceQuery({
      ...collection,
      embedding: task.queryEmbedding,
      nResults: task.queryNResults,
      ...(task.queryWhere && { where: task.queryWhere }),
      ...(task.queryDatastoreIds && { datastoreIds: task.queryDatastoreIds }),
      ...(task.queryIncludeVector !== undefined && { includeVector: task.queryIncludeVector }),
    });
    // A search in nothing finds nothing, but its caller must know.
    if (queryResults.length === 0 && !(await lanceGetCollection(collection))) {
      // Caught by the caller above, so the answer is empty instead of queryOk with no results.
      throw new Error("There is no such collection");
    }
    return { queryOk: true, queryResults };
  }
  if ("optimizeCollection" in task) {
    const optimizeStats = await lanceOptimize({
      ...collection,
      cleanupOlderThanMs: task.optimizeCleanupOlderThanMs,
      deleteUnverified: task.optimizeDeleteUnverified,
    });
    return { optimizeOk: true, ...(optimizeStats && { optimizeStats }) };
  }
  if ("deleteDatastoreId" in task) {
    const deleted = await lanceDeleteByDatastoreId({
      ...collection,
      targetDatastoreId: task.deleteDatastoreId,
    });
    // Compared with null, since 0 is a valid count: nothing deleted still answers that the
    // predicate is supported.
    return deleted === null
      ? { datastorePredicateSupported: false }
      : { datastorePredicateSupported: true, deleted };
  }
  if ("listDatastoreIds" in task) {
    const datastoreIds = await lanceListDatastoreIds(collection);
    // An empty list likewise counts as supported; only null doesn't.
    return datastoreIds === null
      ? { datastoreEnumerationSupported: false }
      : { datastoreEnumerationSupported: true, datastoreIds };
  }
  if ("countByDatastore" in task) return { vectorCounts: await lanceCountByDatastore(collection) };
  if ("readCollection" in task) return { collection: await lanceGetCollection(collection) };
  if ("forgetTextsIn" in task) {
    // Disposed when this block is left, also by an error.
    using watch = new CancellationWatch(task.cancelSignal);
    const { signal } = watch;
    // One after the other, and the second runs even if the first answers false. If the first
    // throws, the second is not reached.
    const isDone = [
      await lanceForgetTexts({ ...collection, signal }),
      await forgetSemanticTexts(task.forgetTextsIn, signal),
    ];
    // True only if both finished: true and false give false.
    return { textsForgotten: isDone.every(Boolean) };
  }
  if ("dropCollection" in task) return { collectionDropped: await lanceDeleteCollection(collection) };
  return {};
}
