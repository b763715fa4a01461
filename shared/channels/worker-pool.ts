/** What the window asks of the worker pool. */
export const WorkerPoolIpcChannel = {
  GET_POOL_STATS: "worker-pool:get-pool-stats",
  GET_ALL_STATS: "worker-pool:get-all-stats",
  GET_GLOBAL_STATS: "worker-pool:get-global-stats",
  CANCEL_TASK: "worker-pool:cancel-task",
  GET_ACTIVE_TASKS: "worker-pool:get-active-tasks",
  RUN_TASK: "worker-pool:run-task",
} as const;

/** The worker pool's events on the bus. */
export const WorkerPoolEventType = {
  SERVICE_INITIALIZED: "worker-pool:service-initialized",
  TASK_QUEUED: "worker-pool:task-queued",
  TASK_STARTED: "worker-pool:task-started",
  TASK_COMPLETED: "worker-pool:task-completed",
  TASK_FAILED: "worker-pool:task-failed",
  TASK_CANCELLED: "worker-pool:task-cancelled",
  POOL_CREATED: "worker-pool:pool-created",
  SERVICE_SHUTDOWN: "worker-pool:service-shutdown",
} as const;

/** Where the window hears of them. */
export const WorkerPoolRendererChannel = {
  STATS_UPDATE: "worker-pool:stats-update",
  TASK_UPDATE: "worker-pool:task-update",
} as const;
