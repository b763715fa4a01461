import type { KeptTexts, TextPlan } from "../../../../../shared/augmentation/entry-texts.ts";
import { AugmentationIpcChannel } from "../../../../../shared/channels/augmentation.ts";
import type { AugmentOutput } from "../../../../main/services/augmentation/texts/augment-actions.ts";
import { ask, askToDo } from "../../bridge/ask.ts";
import { RequestError } from "../../bridge/request-error.ts";
import { runAction } from "../../bridge/run-action.ts";

interface Job {
  readonly status: string;
  readonly error?: { readonly message: string };
}

const LOOK_AGAIN_MS = 500;

/** Has the texts written. Whoever asks for that agrees to where the plan says that the entries go. */
export async function writeTexts(
  actionId: string,
  { blockIds, writer }: TextPlan,
  signal: AbortSignal,
): Promise<readonly string[]> {
  if (writer.kind === "remote" && !writer.isAllowed) {
    const consent = { modelId: writer.modelId, actionIds: [actionId] };
    await askToDo(AugmentationIpcChannel.GRANT_EGRESS_CONSENT, consent);
  }
  const { augmentedBlocks, jobId } = await runAction<AugmentOutput>(actionId, { blockIds }, signal);
  if (jobId) {
    await waitForEnd(jobId, signal);
    const { texts } = await ask<KeptTexts>(AugmentationIpcChannel.GET_KEPT_TEXTS, { actionId, blockIds });
    return texts.map(({ content }) => content);
  }
  const texts = augmentedBlocks.flatMap(({ outputText }) => outputText ?? []);
  if (texts.length > 0) return texts;
  throw new RequestError(actionId, augmentedBlocks[0]?.reason ?? "There was nothing to read.");
}

async function waitForEnd(jobId: string, signal: AbortSignal): Promise<void> {
  for (;;) {
    if (signal.aborted) {
      await runAction("action.work.cancel", { jobId });
      signal.throwIfAborted();
    }
    const { job } = await runAction<{ readonly job: Job }>("action.work.get", { jobId });
    if (job.status === "succeeded") return;
    if (job.status === "failed" || job.status === "canceled") {
      throw new RequestError("action.work.get", job.error?.message ?? "It was stopped.");
    }
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
  }
}
