/*
 * Turns the measured difference of two runs into one or two short sentences. `describeDifference`
 * words the time itself and gets the part about tools from `describeWay`, then joins them. Either
 * part can be missing: a null duration leaves out the time, and unknown steps leave out the tools.
 */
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
  const time =
    longerMs < SECOND_MS
      ? "Both took equally long."
      : `This one took ${formatDuration(longerMs)} ${durationDeltaMs > 0 ? "longer" : "less"}.`;
  return `${time} ${way}`.trim();
}

function describeWay(difference: RunDifference): string {
  const { trajectoryDivergenceStep: step, commonByType, onlyInA, onlyInB, areStepsKnown } = difference;
  if (!areStepsKnown) return "";
  // This has to come before the step is read: a step of 0 can also mean that only one run used
  // tools at all.
  if (!(AgentRunEventType.TOOL_RESULT in commonByType)) {
    if (onlyInA.some(isToolResult)) return "Only this one used tools.";
    return onlyInB.some(isToolResult) ? "Only the other one used tools." : "Neither used a tool.";
  }
  if (step === null) return "Both used the same tools, in the same order.";
  // Steps count from 0, so step 1 is the 2nd tool. Step 10 gives 11, which falls under "other" and
  // has no entry in `ENDINGS`, hence "11th" and not "11st".
  const ending = ENDINGS[ordinals.select(step + 1)] ?? "th";
  return `They went different ways from the ${step + 1}${ending} tool on.`;
}

const isToolResult = ({ type }: { readonly type: string }): boolean => type === AgentRunEventType.TOOL_RESULT;
