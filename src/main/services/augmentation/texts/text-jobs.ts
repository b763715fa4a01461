import { z } from "zod";
import type {
  KeptTexts,
  KeptTextsRequest,
  TextJob,
  TextJobs,
} from "../../../../../shared/augmentation/entry-texts.ts";
import {
  type ActionWorkJob,
  isTerminal,
  wasInterrupted,
} from "../../action-registry/work/action-work-job.ts";
import type { ActionWorkStore } from "../../action-registry/work/action-work-store.ts";
import { AugmentOutputSchema, findAugmentationDescriptor, toDescriptorId } from "./augment-actions.ts";
import { loadBlocksForHydration } from "./hydration/load-blocks-for-hydration.ts";
import type { TextServices } from "./text-services.ts";

type Services = Pick<TextServices, "getActiveVaultId" | "getJobs" | "openVault">;

/** What a job that has not come to its end tells of its texts. */
const NotesSchema = z.object({ keptTexts: z.int() });

export async function noteKeptTexts(
  jobs: Pick<ActionWorkStore, "updateJob">,
  jobId: string,
  keptTexts: number,
): Promise<void> {
  await jobs.updateJob(jobId, { metadata: { keptTexts } satisfies z.infer<typeof NotesSchema> });
}

export async function listTextJobs({ getActiveVaultId, getJobs }: Services): Promise<TextJobs> {
  const vaultId = getActiveVaultId();
  const jobs = (vaultId && (await getJobs()?.listJobs({ vaultId }))) || [];
  return {
    jobs: jobs.flatMap((job) => {
      const task = findAugmentationDescriptor(toDescriptorId(job.actionId))?.task;
      return task ? { task, ...describeJob(job) } : [];
    }),
  };
}

function describeJob(job: ActionWorkJob): Omit<TextJob, "task"> {
  const { jobId, progress, createdAt: startedAt, completedAt: endedAt, error } = job;
  const state = nameState(job);
  return {
    ...{ jobId, state, startedAt, completed: progress.completed, ...countTexts(job) },
    ...(endedAt !== undefined && { endedAt }),
    ...(state === "failed" && error && { reason: error.message }),
  };
}

/** Once a job has succeeded, its progress counts the job itself. */
function countTexts({ status, result, metadata, progress }: ActionWorkJob): Pick<TextJob, "kept" | "total"> {
  if (status !== "succeeded") {
    return { kept: NotesSchema.safeParse(metadata).data?.keptTexts ?? 0, total: progress.total };
  }
  const { augmentedBlocks = [] } = AugmentOutputSchema.safeParse(result).data ?? {};
  const kept = augmentedBlocks.filter(({ augmentationBlockId }) => augmentationBlockId > 0);
  return { kept: kept.length, total: augmentedBlocks.length };
}

function nameState(job: ActionWorkJob): TextJob["state"] {
  switch (job.status) {
    case "succeeded":
      return "completed";
    case "canceled":
      return "cancelled";
    case "failed":
      return wasInterrupted(job) ? "interrupted" : "failed";
    default:
      return job.cancelRequested ? "stopping" : "working";
  }
}

export async function readKeptTexts({ jobId }: KeptTextsRequest, services: Services): Promise<KeptTexts> {
  const job = await services.getJobs()?.getJob(jobId);
  if (!job || job.vaultId !== services.getActiveVaultId()) throw new Error("That is not known in this vault");
  if (!isTerminal(job)) return { state: "working", texts: [], reasons: [] };
  if (job.status !== "succeeded") {
    return { state: "failed", texts: [], reasons: [job.error?.message ?? "It was stopped."] };
  }
  const { augmentedBlocks } = AugmentOutputSchema.parse(job.result);
  const ids = augmentedBlocks.map(({ augmentationBlockId: id }) => id);
  const kept = loadBlocksForHydration((await services.openVault(job.vaultId))(), ids);
  return {
    state: "done",
    texts: augmentedBlocks.flatMap(({ sourceBlockId, augmentationBlockId }) => {
      const content = kept.get(augmentationBlockId)?.content;
      return content ? { sourceBlockId, content } : [];
    }),
    reasons: augmentedBlocks.flatMap(({ reason }) => reason ?? []),
  };
}
