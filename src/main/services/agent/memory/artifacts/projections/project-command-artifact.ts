/*
 * Turns the record of a compact command into an artifact placed after the whole thread, not after
 * one execution. Its status picks severity, priority and, where the record has no words of its
 * own, the summary.
 */
import type { ThreadArtifact } from "../../../../../../../shared/agent/thread-artifact.ts";
import { filledTextOf } from "../../../../../../../shared/values.ts";
import type { CommandArtifact, CommandArtifactStatus } from "../../history/compaction/command-artifact.ts";
import { activityActions } from "../activity-actions.ts";
import { truncateSummary } from "../previews/truncate-summary.ts";

/**
 * The record has to cover each status, so a status added to the type doesn't compile until it has
 * a severity here.
 */
const SEVERITIES: Readonly<Record<CommandArtifactStatus, ThreadArtifact["severity"]>> = {
  queued: "info",
  running: "info",
  success: "success",
  noop: "info",
  failed: "error",
  rejected: "warning",
};

/**
 * Success, failed and rejected have no entry. If the record also lacks a summary and a failure
 * reason, the lookup gives undefined, which truncateSummary turns into null.
 */
const SUMMARIES: Partial<Readonly<Record<CommandArtifactStatus, string>>> = {
  queued: "Compact command queued.",
  running: "Compact command running.",
  noop: "No eligible context was compacted.",
};

export function projectCommandArtifact(artifact: CommandArtifact): ThreadArtifact {
  const { id, threadId, status, summary, failureReason, invocationId, runId, metadata } = artifact;
  // The invocation is preferred as the target of the activity actions, and the run stands in where
  // there is none.
  const activityRef = invocationId ?? runId;
  // Of the metadata, just these two texts reach the artifact. Other keys are dropped, and an
  // absent one of the two is left out rather than set to undefined.
  const clientRequestId = filledTextOf(metadata.clientRequestId);
  const source = filledTextOf(metadata.source);
  return {
    id: `command:${id}`,
    threadId,
    kind: "command",
    severity: SEVERITIES[status],
    status,
    title: "/compact",
    summary: truncateSummary(summary ?? failureReason ?? SUMMARIES[status]),
    occurredAt: artifact.createdAt,
    updatedAt: artifact.updatedAt,
    anchor: { type: "thread", position: "after" },
    source: { kind: "command_artifact", id, invocationId, runId, activityRef },
    actions: activityActions(activityRef),
    details: {
      command: artifact.command,
      checkpointId: artifact.checkpointId,
      coveredStartMessageId: artifact.coveredStartMessageId,
      coveredEndMessageId: artifact.coveredEndMessageId,
      coveredMessageCount: artifact.coveredMessageCount,
      rangeHash: artifact.rangeHash,
      warnings: artifact.warnings,
      failureReason,
      metadata: { ...(clientRequestId && { clientRequestId }), ...(source && { source }) },
    },
    display: { priority: status === "failed" ? "high" : "normal", defaultExpanded: false },
  };
}
