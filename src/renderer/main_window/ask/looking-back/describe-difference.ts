import type { RunDiffResult } from "../../../../main/services/observability/comparison/diff-runs.ts";
import { formatDuration } from "../../formats/times.ts";

const SECOND_MS = 1000;
const ordinals = new Intl.PluralRules("en", { type: "ordinal" });
const ENDINGS: Partial<Record<Intl.LDMLPluralRule, string>> = { one: "st", two: "nd", few: "rd" };

/** "This one took 4 s longer. They went different ways from the 2nd tool on." */
export function describeDifference({
  durationDeltaMs,
  trajectoryDivergenceStep: step,
}: Pick<RunDiffResult, "durationDeltaMs" | "trajectoryDivergenceStep">): string {
  const way =
    step === null
      ? "Both used the same tools, in the same order."
      : `They went different ways from the ${step + 1}${ENDINGS[ordinals.select(step + 1)] ?? "th"} tool on.`;
  if (durationDeltaMs === null) return way;
  const difference = Math.abs(durationDeltaMs);
  if (difference < SECOND_MS) return `Both took equally long. ${way}`;
  return `This one took ${formatDuration(difference)} ${durationDeltaMs > 0 ? "longer" : "less"}. ${way}`;
}
