/*
 * Holds the scale of grades and the rules that lead to one. A grade starts from the statuses and
 * caveats and can then only sink, down to the worst cap of a category or of the import. Verdict
 * and summary are looked up from the same grade, so they can't disagree.
 */
import type { FidelityGrade } from "../../../../../shared/fidelity/fidelity-grade.ts";
import type {
  EvidenceProvenance,
  NativeCategoryResult,
  NativeCaveat,
  NativeVerdict,
} from "../../../../../shared/fidelity/native-evaluation.ts";

/**
 * A higher number is better. Comparisons go through these ranks, as the letters themselves sort
 * the other way round.
 */
export const NATIVE_GRADE_RANK: Readonly<Record<FidelityGrade, number>> = { A: 4, B: 3, C: 2, D: 1 };

const VERDICTS: Readonly<Record<FidelityGrade, NativeVerdict>> = {
  A: "passed",
  B: "minor_issues",
  C: "degraded",
  D: "failed",
};

const SUMMARIES: Readonly<Record<FidelityGrade, string>> = {
  A: "All supported native elements were normalized successfully.",
  B: "Import completed with minor issues in supported native elements.",
  C: "Import completed with material degradation in supported native elements.",
  D: "Import completed, but core source elements were not represented.",
};

export const nativeGradeVerdict = (grade: FidelityGrade): NativeVerdict => VERDICTS[grade];
export const describeNativeGrade = (grade: FidelityGrade): string => SUMMARIES[grade];

/** The worse of both. A missing cap changes nothing; an empty one leaves no grade. */
export function capNativeGrade(
  grade: FidelityGrade | null,
  cap: FidelityGrade | null | undefined,
): FidelityGrade | null {
  // `undefined` and `null` mean different things here, and both must be dealt with before the
  // ranks, which have no entry for them.
  if (cap === undefined || grade === null) return grade;
  if (cap === null) return null;
  return NATIVE_GRADE_RANK[cap] < NATIVE_GRADE_RANK[grade] ? cap : grade;
}

export function isTrustedProvenance(
  provenance: EvidenceProvenance,
  hasSourceArtifactReceipt: boolean,
): boolean {
  // An importer's analysis needs a receipt for the source to escape the cap; a scan of the raw
  // source doesn't.
  if (provenance === "plugin_source_analysis") return hasSourceArtifactReceipt;
  return provenance === "raw_source_scan";
}

export function provenanceGradeCap(
  provenance: EvidenceProvenance,
  hasSourceArtifactReceipt: boolean,
): FidelityGrade | null | undefined {
  if (isTrustedProvenance(provenance, hasSourceArtifactReceipt)) return undefined;
  return provenance === "legacy_diagnostic" ? null : "B";
}

export function computeNativeGrade(
  categories: readonly NativeCategoryResult[],
  caveats: readonly NativeCaveat[],
  gradeCap?: FidelityGrade,
): FidelityGrade {
  const caps = [gradeCap, ...categories.map((category) => category.gradeCap)].filter((cap) => cap != null);
  // When all of an optional category is gone, the statuses give B and the category's cap is C, so
  // the result is C.
  return caps.reduce(worseGrade, gradeOfStatuses(categories, caveats));
}

function gradeOfStatuses(
  categories: readonly NativeCategoryResult[],
  caveats: readonly NativeCaveat[],
): FidelityGrade {
  // Only a required category can bring D or C here. A loss in an optional one makes a B, and an
  // "unknown" status isn't asked for: its C comes from the category's cap.
  const required = categories.filter(({ requirement }) => requirement === "required");
  if (required.some(({ status }) => status === "failed")) return "D";
  if (required.some(({ status }) => status === "degraded")) return "C";
  const hasMinorLoss =
    categories.some(({ status }) => status === "degraded") ||
    caveats.some(({ severity }) => severity === "limits_trust");
  return hasMinorLoss ? "B" : "A";
}

function worseGrade(left: FidelityGrade, right: FidelityGrade): FidelityGrade {
  return NATIVE_GRADE_RANK[right] < NATIVE_GRADE_RANK[left] ? right : left;
}
