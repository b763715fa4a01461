import type { JobListResponse } from "../../../../main/services/augmentation/jobs/job-listing.ts";

/** Work that goes on for long, whatever is closed meanwhile. */
export type Job = JobListResponse["jobs"][number];

const ENDED: readonly Job["status"][] = ["completed", "failed", "cancelled"];

export const isActiveJob = ({ status }: Pick<Job, "status">): boolean => !ENDED.includes(status);

/** From 0 to 1. Nothing until the work is listed. */
export const shareDone = ({ completedTasks, failedTasks, totalTasks }: Job): number | undefined =>
  totalTasks > 0 ? (completedTasks + failedTasks) / totalTasks : undefined;
