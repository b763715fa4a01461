import { CORE_DIMENSION_IDS, type DimensionMap } from "./dimension-result.ts";
import type { FidelityAnalysisResult } from "./fidelity-analysis-result.ts";
import { FIDELITY_GRADES, type FidelityGrade, gradeOfScore } from "./fidelity-grade.ts";

// In percent: sums of fractions would miss a grade by a hair.
const COMPONENT_WEIGHT = 60;
const TEXT_WEIGHT = 25;
const TIME_WEIGHT = 15;

/** Null when nothing was measured. */
export function computeOverallGrade(dimensions: DimensionMap): FidelityGrade | null {
  const { componentInventory, textPreservation, timestamps } = dimensions;
  if (componentInventory) {
    const composite =
      componentInventory.score * COMPONENT_WEIGHT +
      (textPreservation?.score ?? 0) * TEXT_WEIGHT +
      (timestamps?.score ?? 0) * TIME_WEIGHT;
    return gradeOfScore(composite / 100);
  }
  const scores = coreDimensionScores(dimensions);
  return scores.length === 0 ? null : gradeOfScore(Math.min(...scores));
}

/** In the order of the catalogue. */
export const coreDimensionScores = (dimensions: DimensionMap): number[] =>
  CORE_DIMENSION_IDS.flatMap((id) => dimensions[id]?.score ?? []);

/**
 * The grade that people are told: the worse of what the importer's counts and the comparison with the source say. A note
 * whose text is gone still counts as a note.
 */
export function gradeToTell({
  dimensions,
  nativeEvaluation,
}: Pick<FidelityAnalysisResult, "dimensions" | "nativeEvaluation">): FidelityGrade | null {
  const grades = [nativeEvaluation?.grade, dimensions && computeOverallGrade(dimensions)];
  return FIDELITY_GRADES.findLast((grade) => grades.includes(grade)) ?? null;
}
