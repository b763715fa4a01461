/*
 * Turns the jobs of the active vault into states, counts and texts. What a job has kept is read
 * from its result or, as long as it has none, from the metadata that noteKeptTexts left during the
 * work. Both pass through the same schema, so a job that was cut off still shows what it had kept
 * by then.
 */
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
import {
  type AugmentOutput,
  AugmentOutputSchema,
  findAugmentationDescriptor,
  toDescriptorId,
} from "./augment-actions.ts";
import { loadBlocksForHydration } from "./hydration/load-blocks-for-hydration.ts";
import type { TextServices } from "./text-services.ts";

type Services = Pick<TextServices, "getActiveVaultId" | "getJobs" | "openVault">;

/** For as long as a job has no result, and where it never gets one. */
export async function noteKeptTexts(
  jobs: Pick<ActionWorkStore, "updateJob">,
  jobId: string,
  augmentedBlocks: AugmentOutput["augmentedBlocks"],
): Promise<void> {
  await jobs.updateJob(jobId, { metadata: { augmentedBlocks } satisfies AugmentOutput });
}

function listEntries({ result, metadata }: ActionWorkJob): AugmentOutput["augmentedBlocks"] {
  // A result goes before metadata, even if it doesn't fit the schema. What doesn't fit counts as
  // no entries, not as an error.
  return AugmentOutputSchema.safeParse(result ?? metadata).data?.augmentedBlocks ?? [];
}

export async function listTextJobs({ getActiveVaultId, getJobs }: Services): Promise<TextJobs> {
  const vaultId = getActiveVaultId();
  // Without an open vault or a job store the list is empty.
  const jobs = (vaultId && (await getJobs()?.listJobs({ vaultId }))) || [];
  return {
    jobs: jobs.flatMap((job) => {
      const task = findAugmentationDescriptor(toDescriptorId(job.actionId))?.task;
      // Jobs of other actions, and those whose descriptor has no task, are left out.
      return task ? { task, ...describeJob(job) } : [];
    }),
  };
}

function describeJob(job: ActionWorkJob): Omit<TextJob, "task"> {
  const { jobId, progress, createdAt: startedAt, completedAt: endedAt, error } = job;
  const state = nameState(job);
  return {
    jobId,
    state,
    startedAt,
    completed: progress.completed,
    ...countTexts(job),
    ...(endedAt !== undefined && { endedAt }),
    ...(state === "failed" && error && { reason: error.message }),
  };
}

/** Once a job has succeeded, its progress counts the job itself. */
function countTexts(job: ActionWorkJob): Pick<TextJob, "kept" | "total"> {
  const entries = listEntries(job);
  // An id of 0 marks a text that was not kept: the ids 12, 0 and 15 give 2 kept, of 3 once the job
  // has succeeded.
  const kept = entries.filter(({ augmentationBlockId }) => augmentationBlockId > 0).length;
  return { kept, total: job.status === "succeeded" ? entries.length : job.progress.total };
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
  // A job of another vault gets the same error as an unknown one.
  if (!job || job.vaultId !== services.getActiveVaultId()) throw new Error("That is not known in this vault");
  if (!isTerminal(job)) return { state: "working", texts: [], reasons: [] };
  const entries = listEntries(job);
  const ids = entries.map(({ augmentationBlockId: id }) => id);
  const kept = loadBlocksForHydration((await services.openVault(job.vaultId))(), ids);
  const texts = entries.flatMap(({ sourceBlockId, augmentationBlockId }) => {
    const content = kept.get(augmentationBlockId)?.content;
    // Texts that are no longer in the vault, or are empty, drop out here.
    return content ? { sourceBlockId, content } : [];
  });
  if (job.status === "succeeded") {
    return { state: "done", texts, reasons: entries.flatMap(({ reason }) => reason ?? []) };
  }
  // With a total of 5 and 2 texts there are 3 reasons. With 2 of 2 the difference is 0, and the
  // lower bound still gives one, so a job that failed or was stopped never comes without a reason.
  const missing = Math.max(job.progress.total - texts.length, 1);
  return { state: "failed", texts, reasons: Array(missing).fill(job.error?.message ?? "It was stopped.") };
}
