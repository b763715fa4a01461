/*
 * Asks for a summary of a conversation's older part and turns the outcome into a notice. While
 * that runs, a notice with a Stop button stands in for it, tied to the request by an abort signal.
 * Failures are told here and not thrown, so callers needn't wait for the result.
 */
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { runAction } from "../../bridge/run-action.ts";
import { providerOf } from "../../models/model-id.ts";
import { dismissToast, notify, putToast } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";

interface Compacted {
  readonly status: "success" | "noop" | "failed" | "rejected" | "queued" | "running";
  readonly artifact: { readonly failureReason: string | null };
}

/** Longer than it can take: the notice leaves when it is done. */
const COMPACTING_MS = 60 * 60_000;

/** Has the older part of a conversation summed up, and tells how that went. */
export async function compactConversation(threadId: string, model: AvailableCatalogModel): Promise<void> {
  // The thread is part of the id, so two conversations can be summed up side by side, each with
  // its own notice.
  const notice = `compacting ${threadId}`;
  const stop = new AbortController();
  putToast({
    id: notice,
    kind: "info",
    message: "Summing up the older part",
    duration: COMPACTING_MS,
    action: { label: "Stop", run: () => stop.abort() },
  });
  try {
    const request = { threadId, modelId: model.providerModelId, providerId: providerOf(model) };
    const { status, artifact } = await runAction<Compacted>("agent.context.compact", request, stop.signal);
    // An answer can still come in after Stop, and then no outcome is told.
    if (stop.signal.aborted) return;
    if (status === "success") {
      notify("success", "The older part is summed up for the assistant. You can still read all of it.");
    } else if (status === "noop") {
      notify("info", "The conversation is short enough. There is nothing to sum up yet.");
    } else if (status === "rejected") {
      notify("info", "The conversation is being summed up already.");
    } else notify("error", `It could not be summed up. ${artifact.failureReason ?? ""}`.trim());
  } catch (error) {
    // After Stop, an error is taken for its consequence and kept quiet.
    if (!stop.signal.aborted) notify("error", `It could not be summed up. ${explainBriefly(error)}`);
  } finally {
    // Also runs after the early return above.
    dismissToast(notice);
  }
}
