/*
 * Turns the completed turn of an external agent into a usage artifact with its cost and token
 * counts. It has no summary and no actions, so the figures are found in the details alone.
 */
import { ExternalAgentEventType } from "../../../../../../../shared/agent/external-agent-event-type.ts";
import type { ThreadArtifact } from "../../../../../../../shared/agent/thread-artifact.ts";
import { filledTextOf, isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";
import type { QueryEventDto } from "../../../../event-store/event-records.ts";

/** What an assistant outside has taken for an answer, where its program tells that. */
export function projectOutsideUsage(threadId: string, event: QueryEventDto): ThreadArtifact | undefined {
  const { seq, type, correlationId, timestamp, data } = event;
  const { totalCostUsd: estimatedCost } = data;
  const executionId = filledTextOf(data.executionId) ?? correlationId;
  // Testing the type rather than the truth keeps a cost of 0. A turn without a numeric cost gives
  // no artifact, even if it reports tokens.
  if (type !== ExternalAgentEventType.TURN_COMPLETED || typeof estimatedCost !== "number") return undefined;
  const provider = filledTextOf(data.externalRuntimeProvider) ?? "external";
  return {
    id: `eventstore:${seq}`,
    threadId,
    kind: "usage",
    severity: "info",
    status: "completed",
    title: provider,
    summary: null,
    occurredAt: timestamp,
    anchor: { type: "execution", position: "execution-after-assistant", executionId },
    source: { kind: "eventstore", id: String(seq), executionId },
    actions: [],
    details: { provider, usage: countTokens(isRecord(data.usage) ? data.usage : {}), estimatedCost },
    display: { priority: "low", defaultExpanded: false },
  };
}

/**
 * Missing or non-numeric counts become 0, so an absent usage record gives zeros instead of NaN.
 */
function countTokens(usage: PlainRecord) {
  const count = (name: string) => Number(usage[name]) || 0;
  // Tokens written to and read from the cache are added to the prompt. With 9 input, 90 read from
  // the cache and none written, promptTokens is 99.
  const cached = count("cache_creation_input_tokens") + count("cache_read_input_tokens");
  return { promptTokens: count("input_tokens") + cached, completionTokens: count("output_tokens") };
}
