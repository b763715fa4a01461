/*
 * Builds tool call artifacts from two sources: stored tool call records and the steps of a run's
 * journal. Both are first brought into one common form, which a shared function turns into the
 * artifact, placed before the assistant's answer. Arguments and results go through redacting
 * previews and shape summaries, and error texts are replaced by a fixed sentence.
 */
import type { ThreadArtifact } from "../../../../../../../shared/agent/thread-artifact.ts";
import { filledTextOf, isRecord } from "../../../../../../../shared/values.ts";
import type { ToolCallRecord } from "../../../jobs/run-artifacts.ts";
import type { JournaledStep } from "../../journal/agent-step.ts";
import { activityActions } from "../activity-actions.ts";
import { describeValueShape, summarizeRecordFields } from "../previews/describe-shape.ts";
import { previewArgsRedacted, previewValueRedacted } from "../previews/preview-value-redacted.ts";
import { toIsoTime } from "../to-iso-time.ts";

/**
 * Groups what depends on how the call ended. The priority is separate because it belongs in
 * display, not at the top level of the artifact.
 */
type Outcome = Pick<ThreadArtifact, "severity" | "status" | "summary"> & {
  readonly priority: ThreadArtifact["display"]["priority"];
};

const FAILED: Outcome = {
  severity: "error",
  status: "failed",
  summary: "Tool call failed.",
  priority: "high",
};
const SUCCEEDED: Outcome = { severity: "success", status: "success", summary: null, priority: "normal" };
/**
 * Also stands for any stored status other than "failed" and "success".
 */
const PENDING: Outcome = { severity: "info", status: "pending", summary: null, priority: "normal" };

/** Errors can quote anything. Whoever looks for theirs finds it among the run's activities. */
const HIDDEN_ERROR = "Tool call failed. Open Activity for details.";

/**
 * The common form of both sources. Its id is still without the "tool_call:" prefix, and source is
 * optional because a journaled step names no job.
 */
interface Call {
  readonly id: string;
  readonly threadId: string;
  readonly toolName: string;
  readonly executionId: string;
  readonly occurredAt: string;
  readonly outcome: Outcome;
  readonly source?: Pick<ThreadArtifact["source"], "jobId">;
  readonly details: ThreadArtifact["details"];
}

/**
 * A stored record may still lack its result. The result fields are then left out of the details,
 * not filled with an empty preview.
 */
export function projectToolCall(record: ToolCallRecord): ThreadArtifact {
  const { id, threadId, jobId = null, executionId, toolName, args, result, status, error } = record;
  return toArtifact({
    id,
    threadId,
    toolName,
    executionId,
    occurredAt: toIsoTime(record.timestamp),
    outcome: status === "failed" ? FAILED : status === "success" ? SUCCEEDED : PENDING,
    source: { jobId },
    details: {
      toolName,
      ...describeArgs(args),
      ...(result !== undefined && describeResult(result)),
      error: error === undefined ? null : HIDDEN_ERROR,
    },
  });
}

/**
 * Makes one artifact for each result, in their order. A call in the step that has no result yet
 * gives none, so nothing here is ever pending.
 */
export function projectJournaledToolCalls(threadId: string, step: JournaledStep): ThreadArtifact[] {
  const { runId, stepNumber, timestamp, toolCalls, toolResults } = step;
  return toolResults.map(({ toolCallId, toolName, result, error, durationMs }, index) => {
    // The arguments are kept with the call, not the result, so the two are matched by toolCallId.
    // A result without a matching call gets empty arguments.
    const call = toolCalls.find((each) => each.toolCallId === toolCallId);
    // The position in the list keeps ids apart within a step: the first result of step 2 in
    // "run-1" is "run-1:step-2:tool-0". Reordering the results would change the ids.
    const id = `${runId}:step-${stepNumber}:tool-${index}`;
    const name = filledTextOf(toolName) ?? filledTextOf(call?.toolName) ?? "unknown";
    // Null and undefined both mean success. An empty error text counts as a failure, since only
    // absence is tested.
    const hasFailed = error !== undefined && error !== null;
    return toArtifact({
      id,
      threadId,
      toolName: name,
      executionId: runId,
      occurredAt: timestamp,
      outcome: hasFailed ? FAILED : SUCCEEDED,
      details: {
        toolName: name,
        toolCallId: filledTextOf(toolCallId) ?? id,
        durationMs: Number.isFinite(durationMs) ? durationMs : null,
        ...describeArgs(call?.args ?? {}),
        ...describeResult(result),
        error: hasFailed ? HIDDEN_ERROR : null,
      },
    });
  });
}

function toArtifact(call: Call): ThreadArtifact {
  // The source, if given, is spread into the artifact's source below and adds the jobId there.
  // Spreading undefined adds nothing.
  const { id, threadId, toolName, executionId, occurredAt, outcome, source, details } = call;
  const { severity, status, summary, priority } = outcome;
  return {
    id: `tool_call:${id}`,
    threadId,
    kind: "tool_call",
    severity,
    status,
    title: toolName,
    summary,
    occurredAt,
    anchor: { type: "execution", position: "execution-before-assistant", executionId },
    source: { kind: "tool_call", id, ...source, executionId, activityRef: executionId },
    actions: activityActions(executionId),
    details,
    display: { priority, defaultExpanded: false },
  };
}

const describeArgs = (args: unknown) => ({
  argsPreview: previewArgsRedacted(args),
  argsSummary: summarizeRecordFields(args),
});

/**
 * The shape is taken from the result as it stands, the preview from a copy whose error is
 * replaced.
 */
const describeResult = (result: unknown) => ({
  resultSummary: describeValueShape(result),
  resultPreview: previewValueRedacted(withoutErrorText(result)),
});

/** Models are told of a failure in the result. */
function withoutErrorText(result: unknown): unknown {
  // Works on a copy, so the caller's record keeps its error. Results that aren't records, or whose
  // error is empty, pass through unchanged.
  return isRecord(result) && result.error ? { ...result, error: HIDDEN_ERROR } : result;
}
