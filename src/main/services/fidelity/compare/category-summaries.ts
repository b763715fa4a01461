/*
 * Sums up the dimensions of each user category as a label, a colour and a note. The lowest score
 * in a category becomes its score, from which the state follows, and from the state the colour and
 * whether issues are mentioned.
 */
import {
  FIDELITY_USER_CATEGORIES,
  type FidelityCategorySummary,
  type FidelityUserCategory,
} from "../../../../../shared/fidelity/category-summary.ts";
import type { DimensionMap, DimensionResult } from "../../../../../shared/fidelity/dimension-result.ts";
import { CATEGORY_LABELS, type FidelitySourceTotals } from "./category-labels.ts";
import { getDimensionsByCategory } from "./dimension-catalogue.ts";

type CategoryState = "excellent" | "good" | "degraded" | "poor";

/** What a user is told of an import, instead of a dozen scores. */
export const buildCategorySummaries = (
  dimensions: DimensionMap,
  totals: FidelitySourceTotals = {},
): FidelityCategorySummary[] =>
  FIDELITY_USER_CATEGORIES.map((category) => buildCategorySummary(category, dimensions, totals));

function buildCategorySummary(
  category: FidelityUserCategory,
  dimensions: DimensionMap,
  totals: FidelitySourceTotals,
): FidelityCategorySummary {
  // Dimensions that weren't measured are skipped, and don't lower the score.
  const results = getDimensionsByCategory(category).flatMap(({ id }) => dimensions[id] ?? []);
  // One bad dimension isn't hidden by good ones: 1 and 0.6 give 0.6, which is "degraded" and
  // yellow. A category without any result counts as 1, and so is green.
  const score = results.length === 0 ? 1 : Math.min(...results.map((result) => result.score));
  const state = scoreToCategoryState(score);
  return {
    category,
    label: CATEGORY_LABELS[category](score, dimensions, totals),
    indicator: categoryIndicator(state),
    note: categoryNote(state, results),
  };
}

export function scoreToCategoryState(score: number): CategoryState {
  if (score >= 0.95) return "excellent";
  if (score >= 0.8) return "good";
  return score >= 0.5 ? "degraded" : "poor";
}

function categoryIndicator(state: CategoryState): FidelityCategorySummary["indicator"] {
  // "good" is green like "excellent". The two differ in the note.
  if (state === "poor") return "red";
  return state === "degraded" ? "yellow" : "green";
}

function categoryNote(state: CategoryState, results: readonly DimensionResult[]): string | null {
  const count = results.reduce((sum, { issues }) => sum + issues.length, 0);
  // An excellent category stays without a note even if its results do have issues.
  if (state === "excellent" || count === 0) return null;
  return count === 1 ? "1 issue detected" : `${count} issues detected`;
}
