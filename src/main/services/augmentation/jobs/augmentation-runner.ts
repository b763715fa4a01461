import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import type { AugmentationType } from "./augmentation-job.ts";
import type { AugmentationJobDb, AugmentationTask } from "./augmentation-job-db.ts";
import type { AugmentationJobRegistry } from "./augmentation-job-registry.ts";

export const JobLoopOutcome = {
  COMPLETED: "completed",
  FAILED: "failed",
  CANCELLED: "cancelled",
  /** The job goes on later: its task database has to stay. */
  PAUSED: "paused",
} as const;
export type JobLoopOutcome = (typeof JobLoopOutcome)[keyof typeof JobLoopOutcome];

export type AugmentationTaskResult =
  | { readonly status: "completed"; readonly resultJson?: string }
  | { readonly status: "failed"; readonly errorMessage: string }
  | { readonly status: "skipped"; readonly reason: string };

export interface AugmentationJobContext {
  readonly jobId: string;
  /** Grants nothing while the queue is being filled. */
  readonly executionContext: ExecutionContext;
  readonly jobDb: AugmentationJobDb;
  readonly registry: AugmentationJobRegistry;
  /** Aborted with a `JobStopped`, the job goes on later; with anything else, it is cancelled. */
  readonly abortController: AbortController;
  readonly logger: NamedLogger;
}

/** The code of the error that a key can't be read before the system's secure storage is opened. */
export const SECURE_STORAGE_LOCKED = "SECURE_STORAGE_LOCKED";

/** Knows how to compute one kind of derived data. */
export interface AugmentationRunner<SourceConfig = unknown> {
  readonly augmentationType: AugmentationType;
  /** Copies all that the job needs into its tasks. The source may be gone when these run. */
  populateTaskQueue(context: AugmentationJobContext, sourceConfig: SourceConfig): Promise<void>;
  /**
   * May run again after a crash, so doing it twice must do no harm. Errors of outside services are thrown as they are:
   * they tell whether the task is to be tried again. One with the code `SECURE_STORAGE_LOCKED` has the job wait for that.
   */
  executeTask(context: AugmentationJobContext, task: AugmentationTask): Promise<AugmentationTaskResult>;
  /** After each run of the job, also when it goes on later. */
  finalize(context: AugmentationJobContext, outcome: JobLoopOutcome): Promise<void>;
}

/** Why a job is aborted that is to go on later, at the end of the application or when another vault is opened. */
export class JobStopped extends Error {
  constructor() {
    super("The job goes on later");
    this.name = "JobStopped";
  }
}
