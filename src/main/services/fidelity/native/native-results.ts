/*
 * Builds the results of an evaluation, with or without a grade. Both kinds share the fields that
 * `identify` takes from the evidence, and differ in activation, grade and findings.
 */
import type { FidelityGrade } from "../../../../../shared/fidelity/fidelity-grade.ts";
import type {
  EvidenceProvenance,
  NativeCategoryResult,
  NativeCaveat,
  NativeEvaluationResult,
  NativeEvidenceSource,
} from "../../../../../shared/fidelity/native-evaluation.ts";
import type { NativeEvaluationEvidence } from "./native-evaluation-evidence.ts";
import { computeNativeGrade, describeNativeGrade, nativeGradeVerdict } from "./native-grades.ts";

export function buildGradedResult(
  evidence: NativeEvaluationEvidence,
  evaluatorId: string,
  evaluatorVersion: string,
  categoryResults: NativeCategoryResult[],
  caveats: NativeCaveat[],
  evidenceRefs: NativeEvidenceSource[],
  gradeCap?: FidelityGrade,
): NativeEvaluationResult {
  // `caveats` must already include those of the categories, because they aren't collected from
  // `categoryResults` here.
  const grade = computeNativeGrade(categoryResults, caveats, gradeCap);
  return {
    ...identify(evidence, evaluatorId, evaluatorVersion, "graduated"),
    grade,
    verdict: nativeGradeVerdict(grade),
    summary: describeNativeGrade(grade),
    categoryResults,
    caveats,
    evidenceRefs,
  };
}

/**
 * The defaults fit a datasource without an evaluator. A caller that has one passes its own
 * activation, such as "graduated" when only the counts were missing.
 */
export function buildNotEvaluatedResult(
  evidence: NativeEvaluationEvidence,
  evaluatorId: string,
  evaluatorVersion: string,
  summary: string,
  activation: NativeEvaluationResult["evaluatorActivation"] = "unavailable",
  caveats: NativeCaveat[] = [],
  evidenceRefs: NativeEvidenceSource[] = [],
): NativeEvaluationResult {
  // The grade is `null` rather than D, so that an import that could not be judged isn't taken for
  // a failed one.
  return {
    ...identify(evidence, evaluatorId, evaluatorVersion, activation),
    grade: null,
    verdict: "not_evaluated",
    summary,
    categoryResults: [],
    caveats,
    evidenceRefs,
  };
}

/**
 * The category results name these ids in their `evidenceRefs`, so change them only together with
 * `evaluateCategories`. The first id is the same for any provenance, and only a self-report gets a
 * label of its own.
 */
export function listNativeEvidenceSources(provenance: EvidenceProvenance): NativeEvidenceSource[] {
  const isSelfReport = provenance === "plugin_self_report";
  return [
    {
      id: "plugin-source-analysis",
      label: isSelfReport ? "Plugin self-report counters" : "Plugin source analysis",
      provenance,
    },
    { id: "normalized-output", label: "Normalized block output", provenance: "normalized_output" },
  ];
}

/**
 * Keeps the common fields the same in both kinds of result. `importId` and
 * `operationCorrelationId` hold one and the same value.
 */
function identify(
  evidence: NativeEvaluationEvidence,
  evaluatorId: string,
  evaluatorVersion: string,
  evaluatorActivation: NativeEvaluationResult["evaluatorActivation"],
) {
  return {
    schemaVersion: "1.0.0",
    evaluatorId,
    evaluatorVersion,
    evaluatorActivation,
    datasourceName: evidence.datasourceName,
    operationCorrelationId: evidence.operationCorrelationId,
    importId: evidence.operationCorrelationId,
    datastoreGuid: evidence.datastoreGuid,
    eventSequence: evidence.eventSequence,
    eventPackagePath: evidence.eventPackagePath,
    pluginVersion: evidence.pluginVersion,
    reportSchemaVersion: evidence.reportSchemaVersion,
  };
}
