/*
 * Turns a stored reasoning trace into a low-priority artifact after the answer of its execution.
 * The summary is a fixed sentence, with the duration added where it is known.
 */
import type { ThreadArtifact } from "../../../../../../../shared/agent/thread-artifact.ts";
import type { ReasoningTraceRecord } from "../../../jobs/run-artifacts.ts";
import { activityActions } from "../activity-actions.ts";
import { truncateSummary } from "../previews/truncate-summary.ts";
import { toIsoTime } from "../to-iso-time.ts";

/** Tells that a model thought, and for how long, but not what. */
export function projectReasoningTrace(record: ReasoningTraceRecord): ThreadArtifact {
  // The content and signature leave this function only as a length and a yes or no. Copying either
  // into the details would show what is withheld here.
  const { id, threadId, jobId = null, executionId, content, signature, duration } = record;
  // A duration of 0 is finite and so is shown. The text starts with a space because it is joined
  // directly to the sentence before it.
  const time = Number.isFinite(duration) ? ` Duration: ${duration} ms.` : "";
  return {
    id: `reasoning:${id}`,
    threadId,
    kind: "reasoning",
    severity: "info",
    status: "completed",
    title: "Reasoning",
    summary: truncateSummary(`Reasoning trace captured.${time}`),
    occurredAt: toIsoTime(record.timestamp),
    anchor: { type: "execution", position: "execution-after-assistant", executionId },
    source: { kind: "reasoning_trace", id, jobId, executionId, activityRef: executionId },
    actions: activityActions(executionId),
    details: {
      contentLength: content.length,
      signaturePresent: Boolean(signature),
      duration: duration ?? null,
    },
    display: { priority: "low", defaultExpanded: false },
  };
}
