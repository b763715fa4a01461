/** The life of one import, update or reparse. */
export const ImportRunEventType = {
  IMPORT_STARTED: "import:v2:started",
  IMPORT_PROGRESS: "import:v2:progress",
  IMPORT_COMPLETED: "import:v2:completed",
  IMPORT_FAILED: "import:v2:failed",
  IMPORT_CANCELLED: "import:v2:cancelled",
  UPDATE_STARTED: "update:v2:started",
  UPDATE_COMPLETED: "update:v2:completed",
  UPDATE_FAILED: "update:v2:failed",
  REPARSE_STARTED: "reparse:v2:started",
  REPARSE_COMPLETED: "reparse:v2:completed",
  REPARSE_FAILED: "reparse:v2:failed",
  REPARSE_CANCELLED: "reparse:v2:cancelled",
} as const;

/** What other parts of the system learn about imports. */
export const ImportV2EventType = {
  SUSPENDED: "import:v2:suspended",
  RESUMED: "import:v2:resumed",
  RECOVERY_SCAN_COMPLETE: "import:v2:recovery-scan-complete",
  OPERATION_COMPLETED: "import:v2:operation-completed",
  OPERATION_FAILED: "import:v2:operation-failed",
  UPDATE_OPERATION_COMPLETED: "import:v2:update-operation-completed",
  UPDATE_OPERATION_FAILED: "import:v2:update-operation-failed",
} as const;
