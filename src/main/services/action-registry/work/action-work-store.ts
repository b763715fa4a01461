import type { ActionWorkJob, ActionWorkResult } from "./action-work-job.ts";

export type NewActionWorkJob = Pick<
  ActionWorkJob,
  | "jobId"
  | "actionId"
  | "vaultId"
  | "actorId"
  | "actorType"
  | "surface"
  | "invocationId"
  | "executionMode"
  | "persistenceMode"
  | "idempotencyKey"
  | "metadata"
>;

/** Absent members leave what is stored; progress and metadata are merged into it. */
export interface ActionWorkJobPatch
  extends Partial<
    Pick<
      ActionWorkJob,
      "status" | "cancelRequested" | "startedAt" | "completedAt" | "error" | "result" | "metadata"
    >
  > {
  readonly progress?: Partial<ActionWorkJob["progress"]>;
}

export interface ActionWorkJobFilter
  extends Partial<Pick<ActionWorkJob, "vaultId" | "actionId" | "status" | "invocationId">> {
  readonly limit?: number;
}

export const DEFAULT_JOB_LIMIT = 100;

/** Keeps the jobs of long-running actions and what their sinks have stored. */
export interface ActionWorkStore {
  createJob(job: NewActionWorkJob): Promise<ActionWorkJob>;
  getJob(jobId: string): Promise<ActionWorkJob | undefined>;
  /** Newest first. */
  listJobs(filter?: ActionWorkJobFilter): Promise<readonly ActionWorkJob[]>;
  updateJob(jobId: string, patch: ActionWorkJobPatch): Promise<ActionWorkJob>;
  appendResult(result: Omit<ActionWorkResult, "createdAt">): Promise<ActionWorkResult>;
  /** Oldest first. */
  listResults(jobId: string): Promise<readonly ActionWorkResult[]>;
}
