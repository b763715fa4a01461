/** What the window asks of a vault's datastores. */
export const DatastoreIpcChannel = {
  GET_DATASTORE_BY_ID: "datastore:get-datastore-by-id",
  GET_DATASTORE_BY_GUID: "datastore:get-datastore-by-guid",
  CHECK_NAME_UNIQUENESS: "datastore:check-name-uniqueness",
  RENAME_DATASTORE: "datastore:rename-datastore",
  UPDATE_DESCRIPTION: "datastore:update-description",
  UPDATE_PROPERTY: "datastore:update-property",
  SET_AI_ACCESS: "datastore:set-ai-access",
  GET_AI_ACCESS: "datastore:get-ai-access",
  SET_DATASOURCE_AI_ACCESS: "datastore:set-datasource-ai-access",
  PREVIEW_DELETION: "datastore:preview-deletion",
  DELETE_DATASTORE: "datastore:delete-datastore",
  BULK_DELETE: "datastore:bulk-delete",
  RESOLVE_RESOURCE: "datastore:resolve-resource",
  GET_EVENT_PACKAGE_MANIFEST: "datastore:get-event-package-manifest",
  GET_EVALUATION_REPORT: "datastore:get-evaluation-report",
  PREVIEW_PRUNE: "datastore:preview-prune",
  EXECUTE_PRUNE: "datastore:execute-prune",
  PREVIEW_TAIL_PRUNE: "datastore:preview-tail-prune",
  EXECUTE_TAIL_PRUNE: "datastore:execute-tail-prune",
  VERIFY_CHAINS_NOW: "datastore:verify-chains-now",
  GET_TIMELINE: "datastore:get-timeline",
  LIST_REWINDS: "datastore:list-rewinds",
  GET_CHANGES: "datastore:get-changes",
  GET_FILE_CHANGES: "datastore:get-file-changes",
  LIST_UNREPAIRABLE_FILES: "datastore:list-unrepairable-files",
  PREVIEW_REWIND: "datastore:preview-rewind",
  REWIND: "datastore:rewind",
  CANCEL_REWIND: "datastore:cancel-rewind",
  MEASURE_STORAGE: "datastore:measure-storage",
  STOP_PRUNE: "datastore:stop-prune",
  OPTIMIZE_STORAGE: "datastore:optimize-storage",
  DELETE_KEPT_FILES: "datastore:delete-kept-files",
  DELETE_REPLACED_DATABASES: "datastore:delete-replaced-databases",
} as const;

/** What happens to datastores, as the bus tells it. The window hears of it under the same names. */
export const DatastoreEventType = {
  SERVICE_INITIALIZED: "datastore.service-initialized",
  SERVICE_ERROR: "datastore.service-error",
  DATASTORE_CREATED: "datastore.created",
  DATASTORE_UPDATED: "datastore.updated",
  DATASTORE_DELETED: "datastore.deleted",
  AI_ACCESS_UPDATED: "datastore.ai-access-updated",
  DATASOURCE_AI_ACCESS_UPDATED: "datastore.datasource-ai-access-updated",
  RENAME_STARTED: "datastore.rename.started",
  RENAME_COMPLETED: "datastore.rename.completed",
  RENAME_FAILED: "datastore.rename.failed",
  DELETE_STARTED: "datastore.delete.started",
  DELETE_PROGRESS: "datastore.delete.progress",
  DELETE_COMPLETED: "datastore.delete.completed",
  DELETE_FAILED: "datastore.delete.failed",
  BULK_DELETE_PROGRESS: "datastore.bulk-delete.progress",
  BULK_DELETE_COMPLETED: "datastore.bulk-delete.completed",
  BULK_DELETE_FAILED: "datastore.bulk-delete.failed",
  REWIND_COMPLETED: "datastore.rewind.completed",
  PRUNE_STARTED: "datastore.prune.started",
  PRUNE_COMPLETED: "datastore.prune.completed",
  PRUNE_FAILED: "datastore.prune.failed",
  TAIL_PRUNE_STARTED: "datastore.tail-prune.started",
  TAIL_PRUNE_COMPLETED: "datastore.tail-prune.completed",
  TAIL_PRUNE_FAILED: "datastore.tail-prune.failed",
} as const;

/** What the event log keeps, each under the type by which it is stored. */
export const DATASTORE_PERSISTABLE_EVENTS: readonly {
  readonly channel: string;
  readonly domainType: string;
}[] = [
  DatastoreEventType.DELETE_STARTED,
  DatastoreEventType.DELETE_PROGRESS,
  DatastoreEventType.DELETE_COMPLETED,
  DatastoreEventType.DELETE_FAILED,
  DatastoreEventType.PRUNE_STARTED,
  DatastoreEventType.PRUNE_COMPLETED,
  DatastoreEventType.PRUNE_FAILED,
  DatastoreEventType.TAIL_PRUNE_STARTED,
  DatastoreEventType.TAIL_PRUNE_COMPLETED,
  DatastoreEventType.TAIL_PRUNE_FAILED,
].map((eventType) => ({ channel: eventType, domainType: eventType }));

/** Why a deletion or a rewind is refused while something else works on the datastore. */
export const DATASTORE_OPERATION_IN_PROGRESS_ERROR_CODE = "OPERATION_IN_PROGRESS";

export const DATASTORE_ICON_ID_MAX_LENGTH = 64;

/** Where a rewind would be named whose events give up their files: means the older copies of a datastore's source instead. */
export const NO_REWIND = 0;
