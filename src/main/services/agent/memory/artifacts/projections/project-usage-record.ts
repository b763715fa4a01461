/*
 * Turns the stored usage of a model call into a low-priority artifact without actions. Its title
 * joins provider and model, and the token counts are both written out as a sentence and kept in
 * the details.
 */
import type { ThreadArtifact } from "../../../../../../../shared/agent/thread-artifact.ts";
import type { UsageRecord } from "../../../jobs/run-artifacts.ts";
import { toIsoTime } from "../to-iso-time.ts";

export function projectUsageRecord(record: UsageRecord): ThreadArtifact {
  const { id, threadId, jobId = null, provider, model, usage, estimatedCost, finishReason } = record;
  const { totalTokens, promptTokens, completionTokens, cachedTokens } = usage;
  // The total stands before these shares in the summary, as in "120 tokens (100 input, 20 output,
  // 0 cached).".
  const shares = `${promptTokens} input, ${completionTokens} output, ${cachedTokens} cached`;
  return {
    id: `usage:${id}`,
    threadId,
    kind: "usage",
    severity: "info",
    status: "completed",
    title: `${provider} ${model}`,
    summary: `${totalTokens} tokens (${shares}).`,
    occurredAt: toIsoTime(record.timestamp),
    anchor: { type: "execution", position: "execution-after-assistant" },
    source: { kind: "usage_record", id, jobId },
    actions: [],
    details: { provider, model, usage, estimatedCost, finishReason },
    display: { priority: "low", defaultExpanded: false },
  };
}
