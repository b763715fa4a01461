import type { WorkerPoolConfig } from "./worker-pool-config.ts";

export interface WorkerPoolStats {
  readonly poolType: string;
  /** Tasks that are not finished, those that wait included. */
  readonly activeThreads: number;
  readonly queuedTasks: number;
  readonly completedTasks: number;
  readonly failedTasks: number;
  readonly avgDurationMs: number;
  readonly config: WorkerPoolConfig;
}

export interface WorkerPoolGlobalStats {
  readonly availablePermits: number;
  /** Tasks that may not run yet, for want of a permit or of a thread. */
  readonly waitingCount: number;
  readonly totalActiveThreads: number;
  readonly totalQueuedTasks: number;
}
