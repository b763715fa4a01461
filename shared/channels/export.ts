/** What the window asks of exports. */
export const ExportIpcChannel = {
  GET_FORMATS: "export:v2:get-formats",
  GET_STATUS: "export:v2:get-status",
  /** The folder that it gives is the only one into which the window may export, and once only. */
  SELECT_OUTPUT_DIRECTORY: "export:v2:select-output-directory",
  CAN_RECONSTRUCT: "export:v2:can-reconstruct",
  START_EXPORT: "export:v2:start",
  CANCEL_EXPORT: "export:v2:cancel",
  START_MERGE: "export:v2:start-merge",
  CANCEL_MERGE: "export:v2:cancel-merge",
  START_EXPORT_WITH_MERGE: "export:v2:start-with-merge",
  CREATE_EXPORT_SCHEDULE: "export:v2:create-schedule",
  UPDATE_EXPORT_SCHEDULE: "export:v2:update-schedule",
  LIST_EXPORT_SCHEDULES: "export:v2:list-schedules",
  DELETE_EXPORT_SCHEDULE: "export:v2:delete-schedule",
  TRIGGER_EXPORT_NOW: "export:v2:trigger-now",
  /** How large the files are that come along from outside of the vault. */
  MEASURE_FILES: "export:v2:measure-files",
} as const;

/** What happens to exports. The window hears it under the same names. */
export const ExportEventType = {
  STARTED: "export:v2:started",
  PROGRESS: "export:v2:progress",
  COMPLETED: "export:v2:completed",
  FAILED: "export:v2:failed",
  CANCELLED: "export:v2:cancelled",
  MERGE_STARTED: "export:v2:merge-started",
  MERGE_PROGRESS: "export:v2:merge-progress",
  MERGE_COMPLETED: "export:v2:merge-completed",
  MERGE_FAILED: "export:v2:merge-failed",
  MERGE_CANCELLED: "export:v2:merge-cancelled",
} as const;

/** How exports end, for the other subsystems. */
export const ExportOperationEventType = {
  OPERATION_COMPLETED: "export:operation:completed",
  OPERATION_FAILED: "export:operation:failed",
} as const;
