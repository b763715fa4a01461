/** What the window asks about sources that lie in the user's folders. */
export const SourceDiscoveryIpcChannel = {
  START_SCAN: "source-discovery:start-scan",
  CANCEL_SCAN: "source-discovery:cancel-scan",
  /** The latest scan of the vault, or null. */
  GET_LATEST_SCAN: "source-discovery:get-latest-scan",
  GET_SCAN_STATUS: "source-discovery:get-scan-status",
  GET_SCAN_REPORT: "source-discovery:get-scan-report",
  APPLY_SELECTION: "source-discovery:apply-selection",
  /** Updates the source that a found file is in already. Answers once the import is on its way. */
  UPDATE_FINDING: "source-discovery:update-finding",
  LIST_DATASTORE_CANDIDATES: "source-discovery:list-datastore-candidates",
  SET_FINDING_TARGET: "source-discovery:set-finding-target",
  SET_FINDING_IGNORED: "source-discovery:set-finding-ignored",
} as const;

/** How a scan and the imports of what it found go on. The window hears it under the same names. */
export const SourceDiscoveryEvents = {
  SCAN_PROGRESS: "discovery:scan:progress",
  SCAN_COMPLETED: "discovery:scan:completed",
  SCAN_CANCELLED: "discovery:scan:cancelled",
  SCAN_FAILED: "discovery:scan:failed",
  FINDING_UPDATED: "discovery:finding:updated",
} as const;

export const FINDING_ADDED_EVENT = "discovery:finding:added";

/** The matter that the window reads again when a scan or a finding changes. */
export const SOURCE_DISCOVERY_ENTITY = "source-discovery";
