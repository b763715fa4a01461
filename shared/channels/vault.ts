/** What the window asks of the user's vaults. */
export const VaultIpcChannel = {
  GET_USER_VAULTS: "vault:get-user-vaults",
  GET_VAULT_INFO: "vault:get-vault-info",
  GET_ACTIVE_VAULT: "vault:get-active-vault",
  SET_ACTIVE_VAULT: "vault:set-active-vault",
  RENAME_VAULT: "vault:rename-vault",
  SCAN_ORPHANED: "vault:scan-orphaned",
  CLAIM_ORPHANED: "vault:claim-orphaned",
  CREATE_VAULT: "vault:create-vault",
  UPDATE_VAULT_PATH: "vault:update-vault-path",
  DASHBOARD_STATS: "vault:dashboard-stats",
  DATASOURCE_BREAKDOWN: "vault:datasource-breakdown",
  DATASTORE_BREAKDOWN: "vault:datastore-breakdown",
  ACTIVITY_TREND: "vault:activity-trend",
  ACTIVITY_FEED: "vault:activity-feed",
  DELETE_VAULT: "vault:delete-vault",
  SCAN_ORPHANED_DATA: "vault:scan-orphaned-data",
  REHYDRATE_START: "vault:rehydrate-start",
  REHYDRATE_CANCEL: "vault:rehydrate-cancel",
  REHYDRATE_ACTIVATE: "vault:rehydrate-activate",
} as const;

/** What happens to vaults, as the bus tells it. */
export const VaultEventType = {
  VAULT_SELECTED: "vault:selected",
  VAULT_CREATED: "vault:vault-created",
  VAULT_RENAMED: "vault:vault-renamed",
  /** Its records lie in another folder now. */
  VAULT_MOVED: "vault:vault-moved",
  VAULT_DELETED: "vault:vault-deleted",
  /** What people have changed waits until others have written, or nothing waits any more. */
  CHANGES_WAIT: "vault:changes-wait",
  REHYDRATION_PROGRESS: "vault:rehydration-progress",
  REHYDRATION_COMPLETED: "vault:rehydration-completed",
  REHYDRATION_FAILED: "vault:rehydration-failed",
} as const;

/** Where the window hears of it. */
export const VaultRendererChannel = {
  VAULT_UPDATES: "vault:vault-updates",
  CHANGES_WAIT: "vault:changes-wait",
  REHYDRATION_PROGRESS: "vault:rehydration-progress",
  REHYDRATION_COMPLETED: "vault:rehydration-completed",
  REHYDRATION_FAILED: "vault:rehydration-failed",
} as const;

/** Work that keeps everybody else from changing a vault until it is done. */
export interface LongWrite {
  readonly work: "import" | "going-back" | "tidying";
  /** Its name, unless the work is about the whole vault. */
  readonly source?: string;
}
