import { existsSync } from "node:fs";
import { WorkerPayloadFactory } from "../../core/workers/worker-payload-factory.ts";
import type { WorkerPoolSubsystem } from "../../core/workers/worker-pool-subsystem.ts";
import { createCollectionTaskData } from "../embeddings/collection-task-data.ts";
import type { EmbedTaskResult } from "../embeddings/embed-task.ts";
import { LanceDBProvider } from "./lancedb/lance-db-provider.ts";
import type { VectorProviderBase } from "./vector-provider-base.ts";

const SYSTEM = { actorId: "system" };

/** Answers whether there was such a collection. The semantic database goes as a whole, with its vault. */
export async function dropCollectionInWorker(
  provider: VectorProviderBase,
  workerPool: WorkerPoolSubsystem,
  vaultId: string,
  collectionName: string,
): Promise<boolean> {
  if (!(provider instanceof LanceDBProvider)) return false;
  const rootPath = provider.rootPathForCollection(collectionName);
  // A vault that was never embedded needs no thread that loads the database for it.
  if (!existsSync(rootPath)) return false;
  const data = createCollectionTaskData(rootPath, vaultId, collectionName, { dropCollection: true });
  const payload = WorkerPayloadFactory.createWithContext("embed", data, SYSTEM);
  const { result, error } = await workerPool.runTask<EmbedTaskResult>(payload);
  if (result?.collectionDropped === undefined) {
    throw new Error(error?.message ?? `Vector collection '${collectionName}' could not be removed`);
  }
  return result.collectionDropped;
}
