/*
 * Condenses the measured dimensions into one grade. With a component inventory, a weighted mean of
 * three scores decides; without one, the weakest core score does.
 */
import type { DimensionMap } from "../../../../../shared/fidelity/dimension-result.ts";
import { type FidelityGrade, gradeOfScore } from "../../../../../shared/fidelity/fidelity-grade.ts";
import { coreDimensionScores } from "./dimension-catalogue.ts";

// In percent: sums of fractions would miss a grade by a hair.
const COMPONENT_WEIGHT = 60;
const TEXT_WEIGHT = 25;
const TIME_WEIGHT = 15;

/** Null when nothing was measured. */
export function computeOverallGrade(dimensions: DimensionMap): FidelityGrade | null {
  const { componentInventory, textPreservation, timestamps } = dimensions;
  if (componentInventory) {
    // A missing score counts as 0: a componentInventory of 1 alone gives 60 / 100 = 0.6.
    const composite =
      componentInventory.score * COMPONENT_WEIGHT +
      (textPreservation?.score ?? 0) * TEXT_WEIGHT +
      (timestamps?.score ?? 0) * TIME_WEIGHT;
    return gradeOfScore(composite / 100);
  }
  const scores = coreDimensionScores(dimensions);
  // Math.min of nothing would be Infinity, hence the check.
  return scores.length === 0 ? null : gradeOfScore(Math.min(...scores));
}
