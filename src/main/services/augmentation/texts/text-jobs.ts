import type {
  KeptTexts,
  KeptTextsRequest,
  TextJobs,
} from "../../../../../shared/augmentation/entry-texts.ts";
import { isTerminal } from "../../action-registry/work/action-work-job.ts";
import { AugmentOutputSchema, findAugmentationDescriptor, toDescriptorId } from "./augment-actions.ts";
import { loadBlocksForHydration } from "./hydration/load-blocks-for-hydration.ts";
import type { TextServices } from "./text-services.ts";

type Services = Pick<TextServices, "getActiveVaultId" | "getJobs" | "openVault">;

export async function listTextJobs({ getActiveVaultId, getJobs }: Services): Promise<TextJobs> {
  const vaultId = getActiveVaultId();
  const jobs = (vaultId && (await getJobs()?.listJobs({ vaultId }))) || [];
  return {
    jobs: jobs.flatMap((job) => {
      const task = findAugmentationDescriptor(toDescriptorId(job.actionId))?.task;
      if (!task || isTerminal(job)) return [];
      const { completed, total } = job.progress;
      return { jobId: job.jobId, task, completed, total, isStopping: job.cancelRequested };
    }),
  };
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
