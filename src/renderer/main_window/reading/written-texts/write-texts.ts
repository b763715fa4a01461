import type { KeptTexts, TextPlan } from "../../../../../shared/augmentation/entry-texts.ts";
import { AugmentationIpcChannel } from "../../../../../shared/channels/augmentation.ts";
import type { AugmentOutput } from "../../../../main/services/augmentation/texts/augment-actions.ts";
import { ask, askToDo } from "../../bridge/ask.ts";
import { RequestError } from "../../bridge/request-error.ts";
import { runAction } from "../../bridge/run-action.ts";

export interface WrittenTexts {
  readonly texts: readonly string[];
  /** Why there are no others, entry by entry. */
  readonly reasons: readonly string[];
}

const LOOK_AGAIN_MS = 500;

/** Has the texts written. Whoever asks for that agrees to where the plan says that the entries go. */
export async function writeTexts(
  actionId: string,
  { blockIds, writer }: TextPlan,
  signal: AbortSignal,
): Promise<WrittenTexts> {
  if (writer.kind === "remote" && !writer.isAllowed) {
    const consent = { modelId: writer.modelId, actionIds: [actionId] };
    await askToDo(AugmentationIpcChannel.GRANT_EGRESS_CONSENT, consent);
  }
  const { augmentedBlocks, jobId } = await runAction<AugmentOutput>(actionId, { blockIds }, signal);
  const written = jobId
    ? await waitForTexts(jobId, signal)
    : {
        texts: augmentedBlocks.flatMap(({ outputText }) => outputText ?? []),
        reasons: augmentedBlocks.flatMap(({ reason }) => reason ?? []),
      };
  if (written.texts.length > 0) return written;
  throw new RequestError(actionId, written.reasons[0] ?? "There was nothing to read.");
}

async function waitForTexts(jobId: string, signal: AbortSignal): Promise<WrittenTexts> {
  for (;;) {
    if (signal.aborted) {
      await runAction("action.work.cancel", { jobId });
      signal.throwIfAborted();
    }
    const kept = await ask<KeptTexts>(AugmentationIpcChannel.GET_KEPT_TEXTS, { jobId });
    if (kept.state !== "working") return kept;
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
  }
}
