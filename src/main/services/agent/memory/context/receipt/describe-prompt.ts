/*
 * Measures a composed prompt as a whole, by tier and by contribution, and gives digests in place
 * of texts and ids. The tiers are cut out of the composed prompt, while the contributions are
 * measured from their own content, so the sizes of the two don't add up.
 */
import { estimateTokens } from "../../../../../libs/estimate-tokens.ts";
import { digestOf } from "../../digest.ts";
import { findTier } from "../prompt/compose-prompt.ts";
import {
  PROMPT_TIERS,
  type PromptContribution,
  type PromptLayerIndex,
  saysSomething,
} from "../prompt/prompt-contribution.ts";

export interface DescribedPrompt {
  readonly promptVersion: string;
  /** What the contributions were composed to. */
  readonly baseSystemPrompt: string;
  readonly promptContributions: readonly PromptContribution[];
  readonly promptLayer?: PromptLayerIndex | undefined;
}

/** The size and digest of a prompt and of its parts, without a word of it. */
export function describePrompt({
  promptVersion,
  baseSystemPrompt,
  promptContributions,
  promptLayer,
}: DescribedPrompt) {
  return {
    promptVersion,
    fullByteLength: Buffer.byteLength(baseSystemPrompt),
    tokenEstimate: estimateTokens(baseSystemPrompt),
    layers: PROMPT_TIERS.map((layer) => {
      // Includes the markers: a developer tier with just "Only" has 41 bytes, while the
      // contribution itself has 4.
      const text = findTier(baseSystemPrompt, layer);
      return {
        layer,
        present: text !== undefined,
        hash: text === undefined ? null : digestOf(text),
        ...measure(text ?? ""),
        contributionCount: promptContributions.filter(
          (contribution) => contribution.tier === layer && saysSomething(contribution),
        ).length,
      };
    }),
    contributions: promptContributions.map((contribution) => {
      const { id, tier, content } = contribution;
      // Contributions that no step has recorded have no entry, and the fields taken from it are
      // then left out.
      const { documentViewId, truncationReason } = promptLayer?.contributionsById[id] ?? {};
      const selected = saysSomething(contribution);
      return {
        idHash: digestOf(id),
        tier,
        selected,
        ...measure(content),
        ...(!selected && { omittedReason: "empty" as const }),
        ...(documentViewId !== undefined && { documentViewId }),
        ...(truncationReason && { truncationReason }),
      };
    }),
  };
}

function measure(text: string) {
  // Bytes are those of UTF-8, so "é" counts as 2.
  return { byteLength: Buffer.byteLength(text), tokenEstimate: estimateTokens(text) };
}
