import type { WorkerExecutionContext } from "../../core/workers/worker-payload.ts";
import { WorkerPayloadFactory } from "../../core/workers/worker-payload-factory.ts";
import type { WorkerPoolSubsystem } from "../../core/workers/worker-pool-subsystem.ts";

/** Has the utility worker do something to a vault's database file, and fails with the worker's own words. */
export async function dispatchUtility<Result = unknown>(
  workerPool: Pick<WorkerPoolSubsystem, "runTask">,
  dbPath: string,
  executionContext: WorkerExecutionContext,
  operation: string,
  params: Readonly<Record<string, unknown>> = {},
): Promise<Result | undefined> {
  const task = { operation, params: { ...params, dbPath } };
  const payload = WorkerPayloadFactory.createWithContext("utility", task, executionContext);
  const { success, result, error } = await workerPool.runTask<Result>(payload);
  if (success) return result;
  throw new Error(error?.message ?? `Worker operation '${operation}' failed`, { cause: error });
}
