import { statSync } from "node:fs";
import { runWorkerTask } from "../main/core/workers/run-worker-task.ts";
import type { WorkerPoolPayload } from "../main/core/workers/worker-payload.ts";
import type { WorkerResultEnvelope } from "../main/core/workers/worker-result.ts";
import {
  compactDatabase,
  optimizeDatabase,
  walCheckpoint,
} from "../main/database/worker/vault-maintenance.ts";
import { WorkerDbClient } from "../main/database/worker/worker-db-client.ts";
import { readWorkspaceHistory } from "../main/services/agent/workspace/history/read-workspace-history.ts";
import { DATASTORE_DELETION_OPERATIONS } from "../main/services/datastore/deletion/worker-operations.ts";
import { EMBEDDING_OPERATIONS } from "../main/services/embeddings/embedding-operations.ts";
import { fillGraphQueue } from "../main/services/graph/jobs/graph-queue.ts";
import { findLonePreviews } from "../main/services/link-previews/stores/find-lone-previews.ts";

export interface UtilityTask {
  readonly operation: string;
  readonly params: { readonly dbPath: string; readonly [param: string]: unknown };
}

const OPERATIONS = {
  walCheckpoint,
  compactDatabase,
  optimizeDatabase,
  ...DATASTORE_DELETION_OPERATIONS,
  ...EMBEDDING_OPERATIONS,
  readWorkspaceHistory,
  fillGraphQueue,
  findLonePreviews,
};
const BY_NAME = new Map(Object.entries(OPERATIONS));

/** What can be done to a vault's database, by the names under which it is asked for. */
export type UtilityOperation = keyof typeof OPERATIONS;
export type UtilityResult<Operation extends UtilityOperation> = Awaited<
  ReturnType<(typeof OPERATIONS)[Operation]>
>;

interface OpenDatabase {
  readonly client: WorkerDbClient;
  /** Tells the file from a later one of the same path. */
  readonly fileId: bigint;
}

// Open as long as the thread lives: a sweep of thousands of batches opens its database once.
const openDatabases = new Map<string, OpenDatabase>();

/** Does long work on a vault's database file. */
export default async function utilityWorker(
  payload: WorkerPoolPayload<UtilityTask>,
): Promise<WorkerResultEnvelope> {
  const { operation, params } = payload.data;
  return runWorkerTask(
    payload,
    { loggerName: "kestrune.worker.utility", workerType: "utility" },
    async (logger) => {
      const run = BY_NAME.get(operation);
      if (!run) throw new Error(`Unknown operation: ${operation}`);
      return run(await getCachedConnection(params.dbPath), params, logger);
    },
  );
}

async function getCachedConnection(dbPath: string): Promise<WorkerDbClient> {
  const fileId = statSync(dbPath, { bigint: true, throwIfNoEntry: false })?.ino;
  const known = openDatabases.get(dbPath);
  if (known && known.fileId === fileId) return known.client;
  // The vault was deleted or its file replaced: what is written to the old one would be lost.
  openDatabases.delete(dbPath);
  await known?.client.close();
  if (fileId === undefined) throw new Error(`There is no database at ${dbPath}`);
  const client = new WorkerDbClient({ dbPath });
  await client.connect();
  openDatabases.set(dbPath, { client, fileId });
  const notice = { level: "debug", message: "[utilityWorker] Cached new connection", dbPath };
  process.stderr.write(`${JSON.stringify({ timestamp: new Date().toISOString(), ...notice })}\n`);
  return client;
}
