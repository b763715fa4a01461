/*
 * Turns an agreed plan into texts, and puts texts into the vault that came back without being
 * kept. Writing grants consent first where a service needs it, then runs the action, which either
 * answers directly or names a job that is polled until it is done. Both ways end in the same
 * shape, with titles added from the plan. isKept tells the caller whether keepTexts is still
 * needed.
 */
import type { KeptTexts, TextPlan } from "../../../../../shared/augmentation/entry-texts.ts";
import { AugmentationIpcChannel } from "../../../../../shared/channels/augmentation.ts";
import type { AugmentOutput } from "../../../../main/services/augmentation/texts/augment-actions.ts";
import type { RendererInvocableActionId } from "../../../../main/window/actions/renderer-invocable-action-ids.ts";
import { ask } from "../../bridge/ask.ts";
import { RequestError } from "../../bridge/request-error.ts";
import { runAction } from "../../bridge/run-action.ts";

type Written = Pick<KeptTexts, "texts" | "reasons">;

export interface WrittenTexts {
  /** With the title of their entry. */
  readonly texts: readonly { readonly id: number; readonly title: string; readonly content: string }[];
  /** Why there are no others, entry by entry. */
  readonly reasons: readonly string[];
  /** Whether they are in the vault by now. */
  readonly isKept: boolean;
}

const LOOK_AGAIN_MS = 500;

/** Has the texts written. Whoever asks for that agrees to where the plan says that the entries go. */
export async function writeTexts(
  actionId: RendererInvocableActionId,
  { blockIds, titles, writer }: TextPlan,
  signal: AbortSignal,
): Promise<WrittenTexts> {
  // Awaited before the action runs, so a consent that cannot be recorded stops everything here.
  if (writer.kind === "remote" && !writer.isAllowed) {
    await ask(AugmentationIpcChannel.GRANT_EGRESS_CONSENT, {
      modelId: writer.modelId,
      actionIds: [actionId],
    });
  }
  const { augmentedBlocks, jobId } = await runAction<AugmentOutput>(actionId, { blockIds }, signal);
  // In a direct answer, a block with empty output adds no text, and one without a reason adds no
  // reason: one written and one refused block give one of each.
  const { texts, reasons }: Written = jobId
    ? await waitForTexts(jobId, signal)
    : {
        texts: augmentedBlocks.flatMap(({ sourceBlockId, outputText: content }) =>
          content ? { sourceBlockId, content } : [],
        ),
        reasons: augmentedBlocks.flatMap(({ reason }) => reason ?? []),
      };
  // Having no text at all counts as failure, told by the first reason. Some texts with some
  // reasons count as success.
  if (texts.length === 0) throw new RequestError(actionId, reasons[0] ?? "There was nothing to read.");
  // titles runs parallel to blockIds: with ids 7 and 9, text 9 takes the second title. An id that
  // is not among them gets an empty one.
  return {
    texts: texts.map(({ sourceBlockId: id, content }) => ({
      id,
      content,
      title: titles[blockIds.indexOf(id)] ?? "",
    })),
    reasons,
    isKept: jobId !== undefined,
  };
}

/** Puts texts into the vault that were only handed back. */
export async function keepTexts(actionId: string, { texts }: Pick<WrittenTexts, "texts">): Promise<void> {
  // One after another. A failure ends the loop and rejects, when the texts before it have already
  // been promoted.
  for (const { id: sourceBlockId, content: outputText } of texts) {
    await runAction("augment.promote", { sourceBlockId, actionId, outputText });
  }
}

async function waitForTexts(jobId: string, signal: AbortSignal): Promise<Written> {
  for (;;) {
    if (signal.aborted) {
      // Stopping is noticed at the start of a round, so it can take a pause and a request. The job
      // is cancelled before the throw, which leaves the function.
      await runAction("action.work.cancel", { jobId });
      signal.throwIfAborted();
    }
    const kept = await ask(AugmentationIpcChannel.GET_KEPT_TEXTS, { jobId });
    if (kept.state !== "working") return kept;
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
  }
}
