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

/** What the window asks of the imports. */
export const V2TestIpcChannel = {
  GET_PLUGINS: "v2-test:get-plugins",
  START_IMPORT: "v2-test:start-import",
  GET_STATUS: "v2-test:get-status",
  CANCEL_IMPORT: "v2-test:cancel-import",
  REPROCESS: "v2-test:reprocess",
  RETRY_INTERRUPTED: "v2-test:retry-interrupted",
  /** Takes a `RecognitionRequest`, answers a `Recognition`. */
  RECOGNISE_EXPORT: "v2-test:recognise-export",
  /** Takes the `paths` of whatever was chosen together, answers `SortedExports`. */
  SORT_EXPORTS: "v2-test:sort-exports",
  /** Takes a `RecognitionRequest` for an importer that `countsExports`, answers `ExportCounts`. */
  COUNT_EXPORT: "v2-test:count-export",
  /** Takes the `path` and `kind` of an export, and a `vaultId`. Answers its `ExportOwner`. */
  FIND_SOURCE_OF_EXPORT: "v2-test:find-source-of-export",
  FILESYSTEM_PICKER_PREFLIGHT: "v2-test:filesystem-picker-preflight",
  ROAM_DISCOVER_GRAPHS: "v2-test:roam-discover-graphs",
  ROAM_GET_BACKUP_DIRECTORY: "v2-test:roam-get-backup-directory",
  ROAM_LIST_IMPORTED_GRAPHS: "v2-test:roam-list-imported-graphs",
  CHROMIUM_BOOKMARKS_DISCOVER_PROFILES: "v2-test:chromium-bookmarks-discover-profiles",
  CHROMIUM_BOOKMARKS_LIST_IMPORTED_PROFILES: "v2-test:chromium-bookmarks-list-imported-profiles",
  LOCAL_AI_DISCOVER_APP_HOME: "v2-test:local-ai-discover-app-home",
  ROAM_CREATE_SCHEDULE: "v2-test:roam-create-schedule",
  IMESSAGE_CREATE_SCHEDULE: "v2-test:imessage-create-schedule",
  FILESYSTEM_CREATE_SCHEDULE: "v2-test:filesystem-create-schedule",
  APPLE_NOTES_CREATE_SCHEDULE: "v2-test:apple-notes-create-schedule",
  READWISE_CREATE_SCHEDULE: "v2-test:readwise-create-schedule",
  CHROMIUM_BOOKMARKS_CREATE_SCHEDULE: "v2-test:chromium-bookmarks-create-schedule",
  LOCAL_AI_CREATE_SCHEDULE: "v2-test:local-ai-create-schedule",
  LOCAL_AI_GET_SYNC_STATUS: "v2-test:local-ai-get-sync-status",
  LOCAL_AI_RESYNC: "v2-test:local-ai-resync",
} as const;
