import { isCancelled } from "../../../core/workers/cancellation-watch.ts";
import type { CooperativeCancelSignal } from "../../../core/workers/cooperative-cancel-signal.ts";
import type { ExportStageContextParts } from "./export-stage-context.ts";

const CANCELLED = "Cancelled by user";

export function watchCancellation(
  cancelSignal: CooperativeCancelSignal,
): ExportStageContextParts["cancellationToken"] {
  return {
    get cancelled() {
      return isCancelled(cancelSignal);
    },
    throwIfCancelled() {
      if (isCancelled(cancelSignal)) throw new Error(CANCELLED);
    },
  };
}
