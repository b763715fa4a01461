/*
 * Runs reads on a vault's LanceDB collection in a worker thread instead of the calling one. The
 * readers describe their job as a small task object and pass it to runLanceDbWorkerTask, which
 * adds the database path and a snapshot of the user's context, and gives back the worker's result
 * or undefined. Each reader turns undefined into an error that names collection and vault, so that
 * a failed worker is not taken for an empty or missing collection. Nothing is remembered between
 * calls.
 */
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { WorkerExecutionContext } from "../../../core/workers/worker-payload.ts";
import { WorkerPayloadFactory } from "../../../core/workers/worker-payload-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import { resolveLanceDbRootPath } from "../../vectors/resolve-lance-db-root-path.ts";
import type { VectorCollectionInfo } from "../../vectors/vector-collection.ts";
import type { VectorQueryParams, VectorQueryResult } from "../../vectors/vector-record.ts";
import { createCollectionTaskData } from "../collection-task-data.ts";
import type { CollectionTask, EmbedTaskResult } from "../embed-task.ts";

export interface LanceDbWorkerServices {
  readonly workerPool: Pick<WorkerPoolSubsystem, "runTask">;
  readonly connectionManager: Pick<ConnectionManager, "getDatabasePath">;
}

/** Works on a vault's LanceDB collection in a thread of its own. Gives nothing when that fails. */
export async function runLanceDbWorkerTask(
  { workerPool, connectionManager }: LanceDbWorkerServices,
  vaultId: string,
  collectionName: string,
  task: CollectionTask,
): Promise<EmbedTaskResult | undefined> {
  const rootPath = resolveLanceDbRootPath(connectionManager, vaultId);
  const data = createCollectionTaskData(rootPath, vaultId, collectionName, task);
  const payload = WorkerPayloadFactory.createWithContext(
    "embed",
    data,
    await activeContextSnapshotForWorker(),
  );
  // Only a reported failure becomes undefined. When runTask itself rejects, the rejection goes on
  // to the caller.
  const { success, result } = await workerPool.runTask<EmbedTaskResult>(payload);
  return success ? result : undefined;
}

export async function queryVectorsViaWorker(
  services: LanceDbWorkerServices,
  vaultId: string,
  collectionName: string,
  { embedding, nResults, where, datastoreIds, includeVector }: Omit<VectorQueryParams, "vaultId">,
): Promise<readonly VectorQueryResult[]> {
  const result = await runLanceDbWorkerTask(services, vaultId, collectionName, {
    queryEmbedding: embedding,
    queryNResults: nResults,
    queryWhere: where,
    queryDatastoreIds: datastoreIds,
    queryIncludeVector: includeVector,
  });
  // A failed task, an absent flag and a false one all count as failure here. A query that matched
  // nothing has to come with queryOk set.
  if (result?.queryOk !== true) {
    throw new Error(`Worker vector query failed for '${collectionName}' (vault ${vaultId})`);
  }
  return result.queryResults ?? [];
}

/** Gives nothing when there is no such collection. */
export async function getVectorCollectionViaWorker(
  services: LanceDbWorkerServices,
  vaultId: string,
  collectionName: string,
): Promise<VectorCollectionInfo | undefined> {
  const result = await runLanceDbWorkerTask(services, vaultId, collectionName, { readCollection: true });
  // Three answers are kept apart: undefined means that the read failed, null that there is no such
  // collection, an object that there is one. A looser check that also caught null would throw for
  // a missing collection, and QueryEmbeddingService would never get to its backfill.
  if (result?.collection === undefined) {
    throw new Error(`Worker could not read the vector collection '${collectionName}' (vault ${vaultId})`);
  }
  return result.collection ?? undefined;
}

/** How many vectors each datastore has. Null where they don't name it. */
export async function countVectorsViaWorker(
  services: LanceDbWorkerServices,
  vaultId: string,
  collectionName: string,
): Promise<ReadonlyMap<string, number> | null> {
  const result = await runLanceDbWorkerTask(services, vaultId, collectionName, { countByDatastore: true });
  // Null passes through as an answer of its own; only undefined stands for a failed count.
  if (result?.vectorCounts === undefined) {
    throw new Error(`Worker could not count the vectors of '${collectionName}' (vault ${vaultId})`);
  }
  return result.vectorCounts;
}

/**
 * Without a context service or an active user, or when the lookup throws, the task still gets a
 * context: the one that the payload factory puts into a payload without data.
 */
export async function activeContextSnapshotForWorker(): Promise<WorkerExecutionContext> {
  try {
    const contexts = findService(ServiceTokens.ContextInfra);
    const context = await contexts?.contextService.getActiveUserContext();
    if (context) return context.getSnapshot();
  } catch {
    // Before anybody has signed in, vectors can be read all the same.
  }
  return WorkerPayloadFactory.createForTest("embed", null).executionContext;
}
