/** What the window asks of all that is derived from a vault's blocks. */
export const AugmentationIpcChannel = {
  GET_JOBS: "augmentation:get-jobs",
  CANCEL_JOB: "augmentation:cancel-job",
  PAUSE_JOB: "augmentation:pause-job",
  RESUME_JOB: "augmentation:resume-job",
  GRANT_EGRESS_CONSENT: "augmentation:grant-egress-consent",
  REVOKE_EGRESS_CONSENT: "augmentation:revoke-egress-consent",
  GET_EGRESS_CONSENT: "augmentation:get-egress-consent",
  LIST_EGRESS_CONSENTS: "augmentation:list-egress-consents",
  PLAN_TEXTS: "augmentation:plan-texts",
  GET_KEPT_TEXTS: "augmentation:get-kept-texts",
  LIST_TEXT_JOBS: "augmentation:list-text-jobs",
} as const;

/** What becomes of them, as the bus tells it. The window hears of jobs under the same names. */
export const AugmentationEventType = {
  SERVICE_INITIALIZED: "augmentation:service-initialized",
  SERVICE_ERROR: "augmentation:service-error",
  JOB_STARTED: "augmentation:job-started",
  JOB_PROGRESS: "augmentation:job-progress",
  JOB_COMPLETED: "augmentation:job-completed",
  JOB_FAILED: "augmentation:job-failed",
  JOB_CREATED: "augmentation:job-created",
  JOB_PAUSED: "augmentation:job-paused",
  JOB_RESUMED: "augmentation:job-resumed",
  JOB_CANCELLED: "augmentation:job-cancelled",
  TEXT_KEPT: "augmentation:text-kept",
} as const;
