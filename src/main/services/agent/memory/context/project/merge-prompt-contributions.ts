/*
 * Joins two sets of prompt contributions in order, together with the details that are kept on them
 * by contribution id.
 */
import type { PromptContribution, PromptLayerIndex } from "../prompt/prompt-contribution.ts";

export interface PromptContributionSet {
  readonly contributions: readonly PromptContribution[];
  readonly promptLayer?: PromptLayerIndex | undefined;
}

/** A project's instructions, followed by the documents that are included in the conversation. */
export function mergePromptContributions(
  first: PromptContributionSet,
  second: Pick<PromptContributionSet, "contributions"> & PromptLayerIndex,
): PromptContributionSet {
  const contributions = [...first.contributions, ...second.contributions];
  const hasIndex = first.promptLayer || Object.keys(second.contributionsById).length > 0;
  // Without details on either side the result has no index, rather than an empty one.
  if (!hasIndex) return { contributions };
  // For an id in both, the second entry replaces the first whole; their fields aren't mixed.
  const contributionsById = { ...first.promptLayer?.contributionsById, ...second.contributionsById };
  return { contributions, promptLayer: { contributionsById } };
}
