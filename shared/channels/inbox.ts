/** What becomes of the files in a vault's inbox. The window hears it under the same names. */
export const InboxEventType = {
  RUN_STARTED: "inbox:run-started",
  FILE_DETECTED: "inbox:file-detected",
  DUPLICATE_SKIPPED: "inbox:duplicate-skipped",
  UNSUPPORTED_SKIPPED: "inbox:unsupported-skipped",
  IMPORT_QUEUED: "inbox:import-queued",
  IMPORT_COMPLETED: "inbox:import-completed",
  IMPORT_FAILED: "inbox:import-failed",
} as const;

/** The matter that the window reads again when something changes in the inbox. */
export const INBOX_ENTITY = "inbox";
