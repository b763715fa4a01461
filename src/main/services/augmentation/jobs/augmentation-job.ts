/** What jobs derive from a vault's blocks. */
export type AugmentationType = "embedding" | "entity_augmentation" | "graph_projection";

const ACTIVE_STATUSES = ["pending", "running", "paused", "pending_resume"] as const;

export type ActiveJobStatus = (typeof ACTIVE_STATUSES)[number];
export type EndedJobStatus = "completed" | "failed" | "cancelled";
export type AugmentationJobStatus = ActiveJobStatus | EndedJobStatus;

/** Why there is a job. */
export type AugmentationSourceType = "import" | "manual" | "reprocess" | "scheduled";

export const AugmentationPauseReason = {
  WAIT_FOR_QUOTA: "wait_for_quota",
  CREDENTIALS_EXPIRED: "credentials_expired",
  USER_PAUSE: "user_pause",
  /** The key is there, but the system's secure storage hasn't been opened in this run. */
  SECURE_STORAGE_LOCKED: "secure_storage_locked",
} as const;
export type AugmentationPauseReason = (typeof AugmentationPauseReason)[keyof typeof AugmentationPauseReason];

/** How often the end of the process may interrupt a job until it counts as the cause. */
export const RECOVERY_LIMIT = 5;

/** A job as its vault records it. Times are milliseconds since the epoch. */
export interface AugmentationJob {
  readonly jobId: string;
  readonly augmentationType: AugmentationType;
  readonly status: AugmentationJobStatus;
  readonly sourceType: AugmentationSourceType;
  /** The import that caused the job. */
  readonly sourceId: string | null;
  readonly datastoreGuid: string;
  readonly vaultId: string;
  readonly actorType: string;
  readonly actorId: string;
  /** JSON; `parseContextSnapshot` reads it. */
  readonly contextSnapshot: string;
  /** Below the vault's data folder. */
  readonly jobDbPath: string;
  readonly configJson: string | null;
  readonly totalTasks: number;
  readonly completedTasks: number;
  readonly failedTasks: number;
  readonly errorSummary: string | null;
  readonly pauseReason: AugmentationPauseReason | null;
  /** A job that waits for a quota doesn't go on before. */
  readonly resumeAfter: number | null;
  readonly recoveryCount: number;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly startedAt: number | null;
  readonly completedAt: number | null;
}

export function isActiveStatus(status: AugmentationJobStatus): status is ActiveJobStatus {
  return ACTIVE_STATUSES.some((active) => active === status);
}
