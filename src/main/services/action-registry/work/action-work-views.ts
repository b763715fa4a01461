import type { z } from "zod";
import { type ActionWorkJob, ActionWorkJobSchema } from "./action-work-job.ts";

/** A job as callers may see it: without what went in and what came out, and without who asked. */
export const ActionWorkJobViewSchema = ActionWorkJobSchema.unwrap().omit({
  actorId: true,
  actorType: true,
  result: true,
  metadata: true,
  idempotencyKey: true,
});

export type ActionWorkJobView = z.infer<typeof ActionWorkJobViewSchema>;

export const toJobView = (job: ActionWorkJob): ActionWorkJobView => ActionWorkJobViewSchema.parse(job);

const ModelVisibleJobSchema = ActionWorkJobViewSchema.pick({
  jobId: true,
  actionId: true,
  status: true,
  progress: true,
  cancelRequested: true,
  error: true,
});

export type ModelVisibleJob = z.infer<typeof ModelVisibleJobSchema>;

/** What a model needs to ask for the job again. */
export const toModelVisibleJob = (job: ActionWorkJob): ModelVisibleJob => ModelVisibleJobSchema.parse(job);
