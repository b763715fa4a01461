/*
 * Packs an operation for the worker pool, waits for its outcome and turns an unsuccessful one into
 * an exception.
 */
import type { UtilityOperation, UtilityResult } from "../../../workers/utility-worker.ts";
import type { WorkerExecutionContext } from "../../core/workers/worker-payload.ts";
import { WorkerPayloadFactory } from "../../core/workers/worker-payload-factory.ts";
import type { WorkerPoolSubsystem } from "../../core/workers/worker-pool-subsystem.ts";

/** Has the utility worker do something to a vault's database file, and fails with the worker's own words. */
export async function dispatchUtility<Operation extends UtilityOperation>(
  workerPool: Pick<WorkerPoolSubsystem, "runTask">,
  dbPath: string,
  executionContext: WorkerExecutionContext,
  operation: Operation,
  params: Readonly<Record<string, unknown>> = {},
): Promise<UtilityResult<Operation> | undefined> {
  // `dbPath` comes last so that an entry of the same name in `params` can't replace it.
  const task = { operation, params: { ...params, dbPath } };
  const payload = WorkerPayloadFactory.createWithContext("utility", task, executionContext);
  const { success, result, error } = await workerPool.runTask<UtilityResult<Operation>>(payload);
  // Can be undefined even on success, so callers have to handle that.
  if (success) return result;
  // The worker's error stays reachable as `cause`; without a message, the text names the operation
  // instead.
  throw new Error(error?.message ?? `Worker operation '${operation}' failed`, { cause: error });
}
