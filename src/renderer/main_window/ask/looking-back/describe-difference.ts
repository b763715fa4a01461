import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import type { RunDiffResult } from "../../../../main/services/observability/comparison/diff-runs.ts";
import { formatDuration } from "../../formats/times.ts";

type RunDifference = Omit<RunDiffResult, "costDelta">;

const SECOND_MS = 1000;
const ordinals = new Intl.PluralRules("en", { type: "ordinal" });
const ENDINGS: Partial<Record<Intl.LDMLPluralRule, string>> = { one: "st", two: "nd", few: "rd" };

/** "This one took 4 s longer. They went different ways from the 2nd tool on." */
export function describeDifference(difference: RunDifference): string {
  const { durationDeltaMs } = difference;
  const way = describeWay(difference);
  if (durationDeltaMs === null) return way;
  const longerMs = Math.abs(durationDeltaMs);
  if (longerMs < SECOND_MS) return `Both took equally long. ${way}`;
  return `This one took ${formatDuration(longerMs)} ${durationDeltaMs > 0 ? "longer" : "less"}. ${way}`;
}

function describeWay(difference: RunDifference): string {
  const { trajectoryDivergenceStep: step, commonByType, onlyInA, onlyInB } = difference;
  // After some months, nothing is known any more of what happened.
  const areRemembered = Object.keys(commonByType).length > 0;
  if (areRemembered && !(AgentRunEventType.TOOL_RESULT in commonByType)) {
    if (onlyInA.some(isToolResult)) return "Only this one used tools.";
    return onlyInB.some(isToolResult) ? "Only the other one used tools." : "Neither used a tool.";
  }
  if (step !== null) {
    const ending = ENDINGS[ordinals.select(step + 1)] ?? "th";
    return `They went different ways from the ${step + 1}${ending} tool on.`;
  }
  return areRemembered ? "Both used the same tools, in the same order." : "";
}

const isToolResult = ({ type }: { readonly type: string }): boolean => type === AgentRunEventType.TOOL_RESULT;
