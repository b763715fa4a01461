import type { ContextOwner } from "../../scope/find-owner-boundary-violations.ts";
import type { DerivedFactCounts } from "../receipt/slot-input.ts";

export interface DerivedSelection {
  readonly tokenEstimate: number;
  readonly factCounts: DerivedFactCounts;
  readonly owners: readonly ContextOwner[];
}

/** How many tokens the facts of each kind take together. */
export type DerivedTokens = Readonly<Record<keyof DerivedFactCounts, number>>;

const KINDS_BY_VALUE = ["preferences", "vaultLabels", "projects"] as const;

/** Gives up preferences first, then the vault's name and at last projects, the one that was edited last in the end. */
export function trimDerivedToBudget(
  tokens: DerivedTokens,
  counts: DerivedFactCounts,
  admitted: readonly ContextOwner[],
  budget: number,
): DerivedSelection {
  let total = tokens.projects + tokens.preferences + tokens.vaultLabels;
  const left = { ...counts };
  const owners = [...admitted];
  for (const kind of KINDS_BY_VALUE) {
    const tokensOfOne = tokens[kind] / Math.max(1, counts[kind]);
    while (total > budget && left[kind] > 0) {
      left[kind] -= 1;
      total -= tokensOfOne;
      const dropped = owners.findLastIndex(({ projectId }) => Boolean(projectId) === (kind === "projects"));
      if (dropped >= 0) owners.splice(dropped, 1);
    }
  }
  return { tokenEstimate: Math.max(0, Math.round(total)), factCounts: left, owners };
}
