/*
 * Turns a definition into the entry that the registry lists. The entry carries the definition in
 * two forms: as a contract of plain data, and inside an `evaluate` function that hands it whole to
 * `evaluateByContract`.
 */
import { evaluateByContract } from "./evaluate-by-contract.ts";
import { nativeCategoryId } from "./native-category-id.ts";
import type {
  NativeEvaluatorContract,
  NativeEvaluatorDefinition,
  NativeEvaluatorRegistryEntry,
} from "./native-evaluator-definition.ts";

/** Makes a definition ready for the registry. */
export function defineNativeEvaluator(definition: NativeEvaluatorDefinition): NativeEvaluatorRegistryEntry {
  const { datasourceName, evaluatorId, evaluatorVersion } = definition;
  return {
    datasourceName,
    evaluatorId,
    evaluatorVersion,
    activation: "graduated",
    contract: defineNativeEvaluatorContract(definition),
    // The whole definition is kept here, since the contract leaves out its functions, such as
    // `sourceCount` and `findSource`, which grading needs.
    evaluate: (evidence) => evaluateByContract(definition, evidence),
  };
}

export function defineNativeEvaluatorContract(
  definition: NativeEvaluatorDefinition,
): NativeEvaluatorContract {
  // The same fallback as in `evaluateByContract`, so that a category has one id in the contract
  // and in the results: prefix "post" and id "emails" give "post.emails" in both.
  const prefix = definition.categoryPrefix ?? definition.datasourceName;
  return {
    schemaVersion: "native-evaluator-contract/v1",
    datasourceName: definition.datasourceName,
    evaluatorId: definition.evaluatorId,
    evaluatorVersion: definition.evaluatorVersion,
    activation: "graduated",
    summary: definition.summary,
    categories: definition.categories.map((category) => ({
      categoryId: nativeCategoryId(prefix, category.id),
      label: category.label,
      nativeFeature: category.nativeFeature,
      normalizedRepresentation: category.normalizedRepresentation,
      requirement: category.requirement ?? "required",
      sourceEvidence: { provenance: "plugin_source_analysis", paths: [...category.sourcePaths] },
      normalizedEvidence: { provenance: "normalized_output", key: category.normalizedKey },
      gradeCap: null,
      rationale: category.rationale,
    })),
    graduationChecklist: [...definition.graduationChecklist],
  };
}
