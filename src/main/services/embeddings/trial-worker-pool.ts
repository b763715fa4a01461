import type { WorkerPoolSubsystem } from "../../core/workers/worker-pool-subsystem.ts";

type TaskRunner = Pick<WorkerPoolSubsystem, "runTask">;

/** Also runs models while they are switched off, for a user who wants to know first whether one works. */
export function trialWorkerPool(workerPool: TaskRunner): TaskRunner {
  return { runTask: (payload, options) => workerPool.runTask(payload, { ...options, isTrial: true }) };
}
