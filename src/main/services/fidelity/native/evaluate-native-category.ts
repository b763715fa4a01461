/*
 * Judges one category by its two counts. `judgeCounts` chooses a status and, for anything but a
 * passed or an unsupported category, a cap and a caveat; `evaluateNativeCategory` then joins that
 * cap with the one that follows from where the source's count came from.
 */
import type { FidelityGrade } from "../../../../../shared/fidelity/fidelity-grade.ts";
import type {
  EvidenceProvenance,
  NativeCategoryResult,
  NativeCaveat,
  NativeRequirement,
} from "../../../../../shared/fidelity/native-evaluation.ts";
import { capNativeGrade, provenanceGradeCap } from "./native-grades.ts";

export interface NativeCategoryInput {
  readonly categoryId: string;
  readonly label: string;
  /**
   * `null` means not counted, 0 means counted and none found; the two are judged differently.
   */
  readonly sourceCount: number | null;
  readonly normalizedCount: number | null;
  readonly requirement: NativeRequirement;
  readonly sourceProvenance: EvidenceProvenance;
  readonly hasSourceArtifactReceipt: boolean;
  readonly evidenceRefs: readonly string[];
}

interface Judgement {
  readonly status: NativeCategoryResult["status"];
  readonly cap?: FidelityGrade;
  readonly caveat?: Pick<NativeCaveat, "code" | "message" | "details">;
}

export function evaluateNativeCategory(input: NativeCategoryInput): NativeCategoryResult {
  const { categoryId, label, sourceCount, normalizedCount, requirement } = input;
  const { status, cap, caveat } = judgeCounts(input);
  const trust = provenanceGradeCap(input.sourceProvenance, input.hasSourceArtifactReceipt);
  // The worse cap wins: a C for a shortfall stays C beside a B for provenance. A category that
  // passed can still be capped for its provenance.
  const gradeCap = cap === undefined ? trust : capNativeGrade(cap, trust);
  return {
    categoryId,
    label,
    sourceCount,
    normalizedCount,
    status,
    requirement,
    evidenceRefs: [...input.evidenceRefs],
    caveats: caveat ? [{ ...caveat, severity: "limits_trust", categoryId }] : [],
    ...(gradeCap !== undefined && { gradeCap }),
  };
}

/** The source's count is what the vault must hold at least: one element may well become several. */
function judgeCounts(input: NativeCategoryInput): Judgement {
  const { label, sourceCount, normalizedCount, requirement } = input;
  // Comes before the counts are looked at, so that an unsupported category gets no caveat even
  // when both are missing.
  if (requirement === "unsupported") return { status: "unsupported" };
  if (sourceCount === null || normalizedCount === null) {
    const message = `${label} count was not available for this operation.`;
    return { status: "unknown", cap: "C", caveat: { code: "NATIVE_COUNT_UNKNOWN", message } };
  }
  // 25 of 10 passes, and so does 0 of 0. This must come before the test for 0, which would
  // otherwise report an empty source as a loss.
  if (normalizedCount >= sourceCount) return { status: "passed" };

  const isRequired = requirement === "required";
  if (normalizedCount === 0) {
    const message = `${label} existed in the source but was not represented after import.`;
    return {
      status: isRequired ? "failed" : "degraded",
      cap: isRequired ? "D" : "C",
      caveat: { code: "NATIVE_CATEGORY_MISSING", message },
    };
  }
  // Something arrived, but too little, such as 9 of 10: a required category is capped at C, an
  // optional one at B.
  return {
    status: "degraded",
    cap: isRequired ? "C" : "B",
    caveat: {
      code: "NATIVE_COUNT_MISMATCH",
      message: `${label} count is lower after normalization.`,
      details: { sourceCount, normalizedCount },
    },
  };
}
