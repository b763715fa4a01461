/*
 * Gathers the issues of the dimensions and orders them by severity, leaving the given lists
 * unchanged.
 */
import {
  DIMENSION_IDS,
  type DimensionMap,
  FIDELITY_ISSUE_SEVERITIES,
  type FidelityIssue,
} from "../../../../../shared/fidelity/dimension-result.ts";

export const collectSortedIssues = (dimensions: DimensionMap): FidelityIssue[] =>
  sortIssues(DIMENSION_IDS.flatMap((id) => dimensions[id]?.issues ?? []));

/** The gravest first, and among equals as they were found. */
export function sortIssues(issues: readonly FidelityIssue[]): FidelityIssue[] {
  // The place in FIDELITY_ISSUE_SEVERITIES is the rank, so reordering that list changes every
  // sorting here.
  const rankOf = ({ severity }: FidelityIssue) => FIDELITY_ISSUE_SEVERITIES.indexOf(severity);
  return issues.toSorted((one, other) => rankOf(one) - rankOf(other));
}
