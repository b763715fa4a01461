import type { WorkerExecutionContext } from "../../../core/workers/worker-payload.ts";
import { WorkerPayloadFactory } from "../../../core/workers/worker-payload-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { createCollectionTaskData } from "../../embeddings/collection-task-data.ts";
import type { CollectionTask, EmbedTaskResult } from "../../embeddings/embed-task.ts";
import { resolveLanceDbRootPath } from "../../vectors/resolve-lance-db-root-path.ts";

export type CollectionTaskObstacle = "workerPoolMissing" | "databaseMissing" | "rootPathUnknown" | "failed";

export type CollectionTaskOutcome =
  | { readonly result: EmbedTaskResult | undefined }
  | {
      readonly obstacle: CollectionTaskObstacle;
      readonly details: { readonly code?: string; readonly error?: unknown };
    };

export interface CollectionTaskServices {
  readonly workerPool: WorkerPoolSubsystem | undefined;
  readonly dbInfra: Pick<DatabaseInfrastructure, "connectionManager"> | undefined;
  readonly getExecutionContext: () => WorkerExecutionContext | Promise<WorkerExecutionContext>;
}

/** The embedded vector database is opened in workers only: a fault of its native code can't end the application. */
export async function runCollectionTask(
  { workerPool, dbInfra, getExecutionContext }: CollectionTaskServices,
  vaultId: string,
  collectionName: string,
  task: CollectionTask,
  datastoreGuid?: string,
): Promise<CollectionTaskOutcome> {
  if (!workerPool) return { obstacle: "workerPoolMissing", details: {} };
  if (!dbInfra) return { obstacle: "databaseMissing", details: {} };
  let rootPath: string;
  try {
    rootPath = resolveLanceDbRootPath(dbInfra.connectionManager, vaultId);
  } catch (error) {
    return { obstacle: "rootPathUnknown", details: { error } };
  }
  const data = createCollectionTaskData(rootPath, vaultId, collectionName, task, datastoreGuid);
  try {
    const payload = WorkerPayloadFactory.createWithContext("embed", data, await getExecutionContext());
    const { success, result, error } = await workerPool.runTask<EmbedTaskResult>(payload);
    if (success && !result?.serializedError) return { result };
    const message = error?.message ?? result?.serializedError?.message;
    return { obstacle: "failed", details: { code: error?.code, error: message } };
  } catch (error) {
    return { obstacle: "failed", details: { error } };
  }
}
