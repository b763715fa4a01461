import type { FidelityAnalysisResult } from "../../../../shared/fidelity/fidelity-analysis-result.ts";
import type { NativeCategoryResult } from "../../../../shared/fidelity/native-evaluation.ts";
import { formatCount } from "../formats/numbers.ts";
import type { Finding } from "./finding.ts";

const ALL_ARRIVED: Finding = { text: "All that was counted in the source has arrived.", isFlaw: false };

/** How much of a source the vault shows. Nothing where that could not be compared. */
export function describeQuality({
  categoryResults,
  nativeEvaluation,
}: FidelityAnalysisResult): readonly Finding[] {
  const compared = (categoryResults ?? []).map(({ label, indicator }) => ({
    text: `${label}.`,
    isFlaw: indicator !== "green",
  }));
  const missing = (nativeEvaluation?.categoryResults ?? []).flatMap(describeMissing);
  const isAllThere = compared.length === 0 && missing.length === 0 && nativeEvaluation?.verdict === "passed";
  return isAllThere ? [ALL_ARRIVED] : [...compared, ...missing];
}

function describeMissing({ label, status, sourceCount, normalizedCount }: NativeCategoryResult): Finding[] {
  if (status !== "failed" && status !== "degraded") return [];
  const text = `${label}: ${formatCount(normalizedCount ?? 0)} of ${formatCount(sourceCount ?? 0)} arrived.`;
  return [{ text, isFlaw: true }];
}
