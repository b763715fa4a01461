/** What the window asks of the application as a whole. */
export const SystemIpcChannel = {
  /** With an `AlertRequest`; answers an `AlertAnswer`. */
  ALERT_DIALOGUE: "alert-dialogue",
  DELETE_ALL_SOURCE_DATA: "delete-all-source-data",
  DELETE_ALL_DATA: "delete-all-data",
  /** With a `ClearUserDataRequest`; answers a `ClearUserDataResult`. */
  CLEAR_USER_DATA: "clear-user-data",
  /** Ends the application, once the user has agreed where that cuts off work. */
  QUIT: "quit",
  /** A notice without an answer. */
  SYSTEM_EVENT: "system-event",
  GET_ALL_LOGS: "get-all-logs",
  /** Answers an `UpdateCheckResult`. */
  CHECK_FOR_UPDATES: "check-for-updates",
  APPLY_UPDATE: "apply-update",
  /** Answers a `PendingUpdateAnswer`. */
  GET_PENDING_UPDATE: "get-pending-update",
  /** Answers an `UpdateStatus`. */
  GET_UPDATE_STATUS: "get-update-status",
  DATABASE_STATS: "database-stats",
  SYSTEM_STATUS: "system-status",
  CHECK_CONNECTIVITY: "check-connectivity",
  GET_PROCESS_INFO: "get-process-info",
} as const;

export const SystemRendererChannel = {
  /** A `HandlerToast`. */
  TOAST: "toast",
  /** An event whose data holds the new `UpdateStatus` as `status`. */
  UPDATE_STATUS: "ui:update-status",
} as const;

export interface HandlerToast {
  readonly id: string;
  readonly type: string;
  readonly message: string;
  /** Milliseconds. */
  readonly duration: number;
}

export interface AlertRequest {
  readonly title: string;
  readonly message: string;
  readonly type: "none" | "info" | "error" | "question" | "warning";
}

export type AlertAnswer =
  | { readonly status: "success"; readonly message: "User confirmed" }
  | { readonly status: "error"; readonly message: "User denied" };

export interface ClearUserDataRequest {
  readonly categories: readonly string[];
}

export interface ClearCategoryResult {
  readonly success: boolean;
  readonly error?: string;
  /** What was done. */
  readonly details?: Readonly<Record<string, unknown>>;
}

export interface ClearUserDataResult {
  readonly success: boolean;
  /** By category; only those that were processed. */
  readonly results: Readonly<Record<string, ClearCategoryResult>>;
  readonly restartRequired?: boolean;
  /** Nothing was deleted, since the user has other work done first. */
  readonly isDeclined?: boolean;
}

export interface UpdateCheckResult {
  /** Every status but "error" is a success. */
  readonly status: string;
  readonly message?: string;
  readonly version?: string;
  readonly error?: string;
}

export type PendingUpdateAnswer =
  | { readonly hasPendingUpdate: false }
  | {
      readonly hasPendingUpdate: true;
      readonly version: string;
      /** ISO 8601. */
      readonly downloadedAt: string;
    };

/** Times are in milliseconds since the epoch. */
export type UpdateStatus =
  | { readonly phase: "idle" }
  | { readonly phase: "checking"; readonly since: number }
  | { readonly phase: "downloading"; readonly since: number; readonly version?: string }
  | { readonly phase: "ready"; readonly version: string; readonly downloadedAt: number }
  | { readonly phase: "error"; readonly since: number; readonly message: string };
