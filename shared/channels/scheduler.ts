/** What the window asks of the scheduler. */
export const SchedulerIpcChannel = {
  GET_ALL_TASKS: "scheduler:get-all-tasks",
  GET_TASK: "scheduler:get-task",
  GET_TASK_HISTORY: "scheduler:get-task-history",
  ENABLE_TASK: "scheduler:enable-task",
  DISABLE_TASK: "scheduler:disable-task",
  TRIGGER_TASK_NOW: "scheduler:trigger-task-now",
  UNREGISTER_TASK: "scheduler:unregister-task",
  UPDATE_SCHEDULE: "scheduler:update-schedule",
} as const;

/** The scheduler's events on the bus. The window hears those of tasks under the same names. */
export const SchedulerEventType = {
  SERVICE_INITIALIZED: "scheduler:service-initialized",
  SERVICE_ERROR: "scheduler:service-error",
  TASK_REGISTERED: "scheduler:task-registered",
  TASK_UNREGISTERED: "scheduler:task-unregistered",
  TASK_ENABLED: "scheduler:task-enabled",
  TASK_DISABLED: "scheduler:task-disabled",
  /** It is due, and waits until the user's keys can be read. */
  TASK_AWAITS_KEYS: "scheduler:task-awaits-keys",
  TASK_STARTED: "scheduler:task-started",
  TASK_COMPLETED: "scheduler:task-completed",
  TASK_FAILED: "scheduler:task-failed",
} as const;
