/*
 * Decides which events of the store become notices in a thread, and builds their artifacts. A
 * table maps each event type to a function that returns a notice or undefined, and its keys are
 * exported as the list of types worth looking at. The projection looks up the type, stops if there
 * is no notice, and otherwise adds id, anchor, source and actions.
 */
import { AgentRunEventType } from "../../../../../../../shared/agent/agent-run-event-type.ts";
import type { ThreadArtifact } from "../../../../../../../shared/agent/thread-artifact.ts";
import { filledTextOf, type PlainRecord, recordOf } from "../../../../../../../shared/values.ts";
import type { QueryEventDto } from "../../../../event-store/event-records.ts";
import { activityActions } from "../activity-actions.ts";
import { truncateSummary } from "../previews/truncate-summary.ts";

/**
 * The summary is required text here though an artifact may have null, so each entry of the table
 * has to end in a fixed sentence or a built one.
 */
type Notice = Pick<ThreadArtifact, "kind" | "severity" | "status" | "title"> & { readonly summary: string };
type Event = Pick<QueryEventDto, "data" | "summary">;

/**
 * These constants keep kind, severity and status in step, and each notice spreads one of them
 * before it adds a title and summary.
 */
const WARNING = { kind: "warning", severity: "warning", status: "completed" } as const;
const ERROR = { kind: "error", severity: "error", status: "failed" } as const;

/** What users should know of, by the type of its event. Most events of these types are no news. */
const NOTICES: Readonly<Record<string, (event: Event) => Notice | undefined>> = {
  // This type is news without a condition. The event's own summary comes first, then the message
  // in its data, then the fixed sentence, and an empty summary is passed over because of ||.
  [AgentRunEventType.BUDGET_WARNING]: ({ data, summary }) => ({
    ...WARNING,
    title: "Context budget warning",
    summary: summary || (filledTextOf(data.message) ?? "The run encountered a context budget warning."),
  }),
  [AgentRunEventType.CONTEXT_ASSEMBLY]: ({ data, summary }) =>
    isContextAssemblyDegraded(data)
      ? {
          ...WARNING,
          title: "Context degraded",
          summary:
            summary ||
            (filledTextOf(data.reason) ?? "The answer may be incomplete because context assembly degraded."),
        }
      : undefined,
  // The error text is only tested for presence and doesn't go into the summary, which points to
  // the activities instead.
  [AgentRunEventType.TOOL_SEARCH_RESULT]: ({ data }) =>
    filledTextOf(data["kestrune.tool_search.error"]) || filledTextOf(data.error)
      ? {
          ...WARNING,
          title: "Tool search fallback",
          summary: "Tool search failed. Open Activity for details.",
        }
      : undefined,
  "agent.runtime.sidecar.exit": ({ data }) => describeRuntimeExit(data),
};

/**
 * Derived from the table, so a new entry there extends this list without a second edit.
 */
export const NOTICE_EVENT_TYPES: readonly string[] = Object.keys(NOTICES);

export function projectEventStoreNotice(threadId: string, event: QueryEventDto): ThreadArtifact | undefined {
  const { seq, type, source, correlationId, timestamp, refs, data } = event;
  // Both a type without an entry and an entry that finds no news end in undefined, and the caller
  // gets no artifact.
  const notice = NOTICES[type]?.(event);
  if (!notice) return undefined;
  // With none of the three ids, the notice is anchored to the thread with executionId null.
  const executionId = filledTextOf(refs.executionId) ?? filledTextOf(data.executionId) ?? correlationId;
  // The order is reversed here: the correlation id wins for the activities even where the anchor
  // uses another execution id.
  const activityRef = correlationId ?? executionId;
  return {
    ...notice,
    id: `eventstore:${seq}`,
    threadId,
    summary: truncateSummary(notice.summary),
    occurredAt: timestamp,
    anchor: executionId
      ? { type: "execution", position: "execution-after-assistant", executionId }
      : { type: "thread", position: "after", executionId: null },
    source: {
      kind: "eventstore",
      id: String(seq),
      executionId,
      activityRef,
      runId: filledTextOf(refs.runId) ?? filledTextOf(data.runId) ?? null,
    },
    actions: activityActions(activityRef),
    details: { eventType: type, source, summary: event.summary },
    display: { priority: notice.severity === "warning" ? "normal" : "low", defaultExpanded: false },
  };
}

function isContextAssemblyDegraded(data: PlainRecord): boolean {
  const receipt = recordOf(data.receipt);
  // A scope in the receipt hides the one in data. Without a receipt, data { scope: { decision: {
  // status: "partial" } } } still counts as degraded.
  const { status } = recordOf(recordOf(receipt.scope ?? data.scope).decision);
  return isDegraded(data) || isDegraded(receipt) || status === "denied" || status === "partial";
}

const isDegraded = ({ status, degraded }: PlainRecord) => status === "degraded" || degraded === true;

function describeRuntimeExit(data: PlainRecord): Notice | undefined {
  // Testing for finite numbers rather than truth keeps exit code 0, and a code given as a string
  // is ignored. The code inside failure wins over the one beside it.
  const exitCode = [recordOf(data.failure).exitCode, data.exitCode].find(Number.isFinite);
  // An exit without any code is news only if its terminal state is "failed", so an ordinary stop
  // stays quiet.
  if (exitCode === undefined && data.terminalState !== "failed") return undefined;
  const summary =
    exitCode === undefined
      ? "Runtime sidecar reached a failed terminal state."
      : `Runtime exited with code ${exitCode}.`;
  return { ...ERROR, title: "Runtime sidecar exited", summary };
}
