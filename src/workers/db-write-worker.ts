/*
 * Simulates a database write: it logs the task, waits briefly and reports as many affected rows as
 * it was given records. The records are only counted, never looked into. An operation without an
 * entry in the prefix table makes the task fail.
 */
import { runWorkerTask } from "../main/core/workers/run-worker-task.ts";
import type { WorkerPoolPayload } from "../main/core/workers/worker-payload.ts";
import type { WorkerResultEnvelope } from "../main/core/workers/worker-result.ts";
import { wait } from "../main/libs/wait.ts";

export interface DbWriteTask {
  readonly operation: string;
  readonly table: string;
  readonly records: readonly unknown[];
}

export interface DbWriteResult {
  readonly affectedRows: number;
  readonly insertedIds?: readonly string[];
  readonly operation: string;
}

const WAIT_MS = 15;
/**
 * Lists the known operations; undefined marks those that report no ids.
 */
const ID_PREFIXES: ReadonlyMap<string, string | undefined> = new Map([
  ["insert", "mock-id"],
  ["batch", "mock-batch"],
  ["update", undefined],
  ["delete", undefined],
]);

/** Demonstrates a worker that writes records. It touches no database. */
export default async function dbWriteWorker(
  payload: WorkerPoolPayload<DbWriteTask>,
): Promise<WorkerResultEnvelope<DbWriteResult>> {
  const { taskId, executionContext, data } = payload;
  const { operation, table, records } = data;
  return runWorkerTask(
    payload,
    { loggerName: "kestrune.worker.db-write", workerType: "dbWrite" },
    async (logger) => {
      logger.info("Database write task received", {
        taskId,
        actorId: executionContext.actorId,
        operation,
        table,
        recordCount: records.length,
      });
      await wait(WAIT_MS);
      // Asks with has because a known operation may have an undefined prefix, as "update" does.
      if (!ID_PREFIXES.has(operation)) throw new Error(`Unknown operation: ${operation}`);
      const idPrefix = ID_PREFIXES.get(operation);
      const now = Date.now();
      // An insert of two records gets ids ending in -0 and -1 after the same time. Without a
      // prefix, undefined is spread, which adds no insertedIds at all.
      return {
        affectedRows: records.length,
        ...(idPrefix && { insertedIds: records.map((_, index) => `${idPrefix}-${now}-${index}`) }),
        operation,
      };
    },
  );
}
