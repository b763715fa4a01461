/*
 * Reduces a run to the ordered names of its calls and finds where two such lists part. The names
 * come either from tool result events or from the steps of a receipt, and both give the same plain
 * list, so the comparison need not know the source.
 */
import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { StoredEvent } from "../../event-store/event-store-row.ts";
import type { RunRecord } from "../../receipts/run-record.ts";

/** The tools or actions that a run called, in their order. */
export type Trajectory = readonly string[];

export function extractTrajectoryFromEvents(
  events: readonly Pick<StoredEvent, "type" | "data">[],
): Trajectory {
  // A result without a tool name in text is dropped, so positions count named calls and not
  // events.
  return events
    .filter(({ type }) => type === AgentRunEventType.TOOL_RESULT)
    .map(({ data }) => parseRecord(data)?.["gen_ai.tool.name"])
    .filter((name) => typeof name === "string");
}

export function extractTrajectoryFromReceipt({ steps }: Pick<RunRecord, "steps">): Trajectory {
  return steps.filter(({ invocationId }) => invocationId).map(({ actionId }) => actionId);
}

/** The first call in which two runs differ. Null where there is none. */
export function computeTrajectoryDivergence({
  trajectoryA,
  trajectoryB,
}: {
  readonly trajectoryA: Trajectory;
  readonly trajectoryB: Trajectory;
}): number | null {
  // Walking the longer list lets a surplus call meet undefined: ["a","b"] against ["a","b","c"]
  // gives 2. Over the shorter list that would pass as no difference.
  const longer = trajectoryA.length > trajectoryB.length ? trajectoryA : trajectoryB;
  const step = longer.findIndex((_, index) => trajectoryA[index] !== trajectoryB[index]);
  return step < 0 ? null : step;
}
