/*
 * Holds what the contracts of the datasources share: their identity and the making of a category.
 * A contract spreads evaluatorOf into its definition, then builds each category from a count rule
 * for the source and a key for the vault.
 */
import type { NativeRequirement } from "../../../../../../shared/fidelity/native-evaluation.ts";
import type { NormalizedCountKey } from "../../counters/normalized-counts.ts";
import type { NativeCategoryDefinition, NativeEvaluatorDefinition } from "../native-evaluator-definition.ts";
import type { CountRule } from "./count-rules.ts";
import { NORMALIZED_ELEMENTS } from "./normalized-elements.ts";

type Identity = Pick<
  NativeEvaluatorDefinition,
  "datasourceName" | "evaluatorId" | "evaluatorVersion" | "graduationChecklist"
>;

const GRADUATION_CHECKLIST = [
  "The importer counts every category in the source itself.",
  "An import without any loss gets an A.",
  "The loss of a required category is found and lowers the grade.",
  "What limits the trust in a count is told as a caveat.",
];

/**
 * For "csv" the id becomes "csv-native-quality". The contract tests expect this pattern and
 * version 1.0.0 of every registered evaluator, and all of them share one checklist array.
 */
export const evaluatorOf = (datasourceName: string): Identity => ({
  datasourceName,
  evaluatorId: `${datasourceName}-native-quality`,
  evaluatorVersion: "1.0.0",
  graduationChecklist: GRADUATION_CHECKLIST,
});

/** Compares what was counted in the source with one of the vault's counters. */
export function category(
  id: string,
  label: string,
  nativeFeature: string,
  countRule: CountRule,
  normalizedKey: keyof typeof NORMALIZED_ELEMENTS & NormalizedCountKey,
  requirement: NativeRequirement = "required",
): NativeCategoryDefinition {
  // One key picks both the vault's counter and the texts that explain it, so the two can't drift
  // apart. Its type admits just those keys that both sides know.
  const [normalizedRepresentation, rationale] = NORMALIZED_ELEMENTS[normalizedKey];
  return {
    id,
    label,
    nativeFeature,
    ...countRule,
    normalizedKey,
    normalizedRepresentation,
    rationale,
    requirement,
  };
}
