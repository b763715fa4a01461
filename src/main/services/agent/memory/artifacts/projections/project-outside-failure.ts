/*
 * Turns the failed turn of an external agent into a high-priority error after the answer of its
 * execution. The sequence number of the event gives the artifact its id, and the activity actions
 * lead to the execution.
 */
import { ExternalAgentEventType } from "../../../../../../../shared/agent/external-agent-event-type.ts";
import type { ThreadArtifact } from "../../../../../../../shared/agent/thread-artifact.ts";
import { filledTextOf } from "../../../../../../../shared/values.ts";
import type { QueryEventDto } from "../../../../event-store/event-records.ts";
import { activityActions } from "../activity-actions.ts";
import { truncateSummary } from "../previews/truncate-summary.ts";

/** Why an assistant outside has not answered. It has no job that could tell. */
export function projectOutsideFailure(threadId: string, event: QueryEventDto): ThreadArtifact | undefined {
  const { seq, type, correlationId, timestamp, data } = event;
  // The correlation id stands in where the data names no execution.
  const executionId = filledTextOf(data.executionId) ?? correlationId;
  // Events of other types give nothing. Neither does a failure without an execution, since anchor,
  // source and actions all need one.
  if (type !== ExternalAgentEventType.TURN_FAILED || !executionId) return undefined;
  // The code serves twice: as the summary if the event has no detail, and in the details, where
  // its absence shows as null.
  const code = filledTextOf(data.diagnosticCode);
  return {
    id: `eventstore:${seq}`,
    threadId,
    kind: "error",
    severity: "error",
    status: "failed",
    title: "Agent error",
    summary: truncateSummary(filledTextOf(data.detail) ?? code ?? "The assistant ended without an answer."),
    occurredAt: timestamp,
    anchor: { type: "execution", position: "execution-after-assistant", executionId },
    source: { kind: "eventstore", id: String(seq), executionId, activityRef: executionId },
    actions: activityActions(executionId),
    details: {
      eventType: type,
      code: code ?? null,
      provider: filledTextOf(data.externalRuntimeProvider) ?? null,
    },
    display: { priority: "high", defaultExpanded: false },
  };
}
