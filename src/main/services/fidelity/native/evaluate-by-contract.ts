/*
 * Grades one import in fixed steps: it needs the vault's counters first, then the importer's own
 * counts, compares them category by category and hands the outcome to `buildGradedResult`. If
 * either side is missing, it ends early with a result that has no grade and one caveat saying why.
 */
import type {
  NativeCategoryResult,
  NativeEvaluationResult,
} from "../../../../../shared/fidelity/native-evaluation.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import type { NormalizedCounts } from "../counters/normalized-counts.ts";
import { evaluateNativeCategory } from "./evaluate-native-category.ts";
import { nativeCategoryId } from "./native-category-id.ts";
import type { NativeEvaluationEvidence } from "./native-evaluation-evidence.ts";
import type { NativeEvaluatorDefinition, NativeSource } from "./native-evaluator-definition.ts";
import { buildGradedResult, buildNotEvaluatedResult, listNativeEvidenceSources } from "./native-results.ts";
import { unwrapSourceAnalysis } from "./source-counts.ts";

/** Holds what an importer counted in its source against what the vault holds after the import. */
export function evaluateByContract(
  definition: NativeEvaluatorDefinition,
  evidence: NativeEvaluationEvidence,
): NativeEvaluationResult {
  // Only `null` ends the evaluation. An object that lacks some counters goes on, and just the
  // categories concerned can become "unknown".
  const counters = evidence.normalizedCounts;
  if (counters === null) {
    return withoutGrade(definition, evidence, "Normalized output counters were", {
      code: "NORMALIZED_COUNTERS_UNAVAILABLE",
      message: "Normalized output counters were not available for this operation.",
    });
  }
  const source = findSource(definition, evidence.pluginSourceAnalysis);
  if (source === null) {
    return withoutGrade(definition, evidence, "Source inventory was", {
      code: definition.sourceInventoryUnavailableCode,
      message: definition.sourceInventoryUnavailableMessage,
    });
  }

  const categories = evaluateCategories(definition, evidence, source, counters);
  // Caveats of the categories come before those of the datasource, and both count in the grade.
  // When `isNothingImported` holds, the cap "D" forces the lowest grade even if the categories
  // passed.
  return buildGradedResult(
    evidence,
    definition.evaluatorId,
    definition.evaluatorVersion,
    categories,
    [...categories.flatMap(({ caveats }) => caveats), ...(definition.caveats?.(source.analysis) ?? [])],
    listNativeEvidenceSources(source.provenance),
    definition.isNothingImported?.(source.analysis) ? "D" : undefined,
  );
}

function findSource(
  definition: NativeEvaluatorDefinition,
  reported: PlainRecord | null,
): NativeSource | null {
  if (reported === null) return null;
  // A definition's own `findSource` decides alone: its result, `null` included, is final, and it
  // gets the report as it came, not unwrapped.
  if (definition.findSource) return definition.findSource(reported);
  const analysis = unwrapSourceAnalysis(reported);
  // One category with a count is enough, and 0 is a count. The others can then turn out "unknown"
  // without costing the import its grade.
  const countsAny = definition.categories.some(({ sourceCount }) => sourceCount(analysis) !== null);
  return countsAny ? { analysis, provenance: "plugin_source_analysis" } : null;
}

function evaluateCategories(
  definition: NativeEvaluatorDefinition,
  evidence: NativeEvaluationEvidence,
  source: NativeSource,
  counters: Partial<NormalizedCounts>,
): NativeCategoryResult[] {
  // An absent counter becomes `null`, but 0 stays 0, which can be a loss rather than an unknown.
  // The `evidenceRefs` must match the ids from `listNativeEvidenceSources`, or they lead nowhere.
  return definition.categories.map((category) =>
    evaluateNativeCategory({
      categoryId: nativeCategoryId(definition.categoryPrefix ?? definition.datasourceName, category.id),
      label: category.label,
      sourceCount: category.sourceCount(source.analysis),
      normalizedCount: counters[category.normalizedKey] ?? null,
      requirement: category.requirement ?? "required",
      sourceProvenance: source.provenance,
      hasSourceArtifactReceipt: evidence.hasSourceArtifactReceipt,
      evidenceRefs: ["plugin-source-analysis", "normalized-output"],
    }),
  );
}

function withoutGrade(
  definition: NativeEvaluatorDefinition,
  evidence: NativeEvaluationEvidence,
  whatWas: string,
  caveat: { code: string; message: string },
): NativeEvaluationResult {
  // `whatWas` brings its own verb: "Source inventory was" and "Mail" give "Source inventory was
  // not available for this Mail import."
  const name = definition.displayName ?? definition.datasourceName;
  return buildNotEvaluatedResult(
    evidence,
    definition.evaluatorId,
    definition.evaluatorVersion,
    `${whatWas} not available for this ${name} import.`,
    "graduated",
    [{ ...caveat, severity: "limits_trust" }],
  );
}
