/*
 * Defines the action that lists a vault's augmentation jobs, with the schemas of its request and
 * answer. A request passes three steps: the check whether the caller may enter the vault, the
 * lookup by the function that was handed in, and the removal of jobs whose datastore the caller
 * may not know of. The filters and the limit are passed on to that function, which has to answer
 * with views such as toJobView makes.
 */
import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../action-registry/check-action-vault-access.ts";
import { keepWhatCallerMayKnow } from "../../reading-scope/may-know-datastore.ts";
import { type AugmentationJob, AugmentationPauseReason } from "./augmentation-job.ts";

/**
 * Serves both as a filter in requests and as a field of the answer, so a new type of job has to be
 * added here before it fits either.
 */
const TypeSchema = z.enum(["embedding", "entity_augmentation", "graph_projection"]);
const StatusSchema = z.enum([
  "pending",
  "running",
  "paused",
  "pending_resume",
  "completed",
  "failed",
  "cancelled",
]);

/**
 * A limit has to be a whole number from 1 to 1000. Without one, none is filled in here, and
 * listJobs receives undefined.
 */
export const JobListRequestSchema = z.object({
  vaultId: z.string(),
  augmentationType: TypeSchema.optional(),
  status: StatusSchema.optional(),
  limit: z.int().positive().max(1000).optional(),
});
export type JobListRequest = z.infer<typeof JobListRequestSchema>;

/** A job as people and programs see it. */
const JobViewSchema = z.object({
  jobId: z.string(),
  augmentationType: TypeSchema,
  status: StatusSchema,
  sourceType: z.enum(["import", "manual", "reprocess", "scheduled"]),
  datastoreGuid: z.string(),
  actorType: z.string(),
  actorId: z.string(),
  totalTasks: z.number(),
  completedTasks: z.number(),
  failedTasks: z.number(),
  errorSummary: z.string().nullable(),
  pauseReason: z.enum(AugmentationPauseReason).nullable(),
  resumeAfter: z.number().nullable(),
  createdAt: z.number(),
  updatedAt: z.number(),
});
export const JobListResponseSchema = z.object({ jobs: z.array(JobViewSchema) });
export type JobListResponse = z.infer<typeof JobListResponseSchema>;

/**
 * Names each field instead of spreading the job, so that internal ones such as contextSnapshot
 * stay inside. A new field only shows once it is added both here and to JobViewSchema.
 */
export function toJobView(job: AugmentationJob): z.infer<typeof JobViewSchema> {
  const { jobId, augmentationType, status, sourceType, datastoreGuid, actorType, actorId } = job;
  const { totalTasks, completedTasks, failedTasks, errorSummary } = job;
  const { pauseReason, resumeAfter, createdAt, updatedAt } = job;
  return {
    jobId,
    augmentationType,
    status,
    sourceType,
    datastoreGuid,
    actorType,
    actorId,
    totalTasks,
    completedTasks,
    failedTasks,
    errorSummary,
    pauseReason,
    resumeAfter,
    createdAt,
    updatedAt,
  };
}

export function createListJobsAction(
  listJobs: (request: JobListRequest) => JobListResponse | Promise<JobListResponse>,
): ActionDefinition<JobListRequest, JobListResponse> {
  return {
    ...MCP_READ_PRESET,
    id: "augmentation.listJobs",
    name: "List Augmentation Jobs",
    description: "List augmentation jobs for a vault with optional filtering by type, status, and limit.",
    forPeople: {
      name: "List work in the background",
      purpose: "See what is being prepared in the background, such as the search by meaning",
    },
    domain: "augmentation",
    isQuery: true,
    inputSchema: JobListRequestSchema,
    outputSchema: JobListResponseSchema,
    vaultScoped: true,
    longRunning: false,
    idempotent: true,
    tags: ["augmentation", "job-management", "query"],
    async execute(request, invocation) {
      // A refusal looks just like a vault without jobs, and comes before the lookup, so the caller
      // can't tell the two apart.
      if (!checkActionVaultAccess(request.vaultId, invocation).allowed) return { jobs: [] };
      const { jobs } = await listJobs(request);
      // Comes after the lookup, so a caller can get fewer jobs than were found: of 10, with 4 in
      // datastores withheld from them, 6 are left.
      return { jobs: await keepWhatCallerMayKnow(jobs, request.vaultId, invocation) };
    },
  };
}
