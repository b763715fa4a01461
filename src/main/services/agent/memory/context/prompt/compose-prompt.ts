import {
  PROMPT_TIERS,
  type PromptContribution,
  type PromptTier,
  saysSomething,
  validatePromptContribution,
} from "./prompt-contribution.ts";

const openingOf = (tier: PromptTier) => `<${tier}_layer>`;
const closingOf = (tier: PromptTier) => `</${tier}_layer>`;

/** The system prompt that these texts make up, each tier between markers of its own. */
export function compose(contributions: readonly PromptContribution[]): string {
  for (const contribution of contributions) validatePromptContribution(contribution);
  const texts = contributions.filter(saysSomething).toSorted((one, other) => one.priority - other.priority);
  return PROMPT_TIERS.flatMap((tier) => {
    const contents = texts.filter((text) => text.tier === tier).map(({ content }) => content);
    return contents.length > 0 ? [openingOf(tier), ...contents, closingOf(tier)] : [];
  }).join("\n");
}

/** A tier as it stands in a composed prompt, with its markers. */
export function findTier(prompt: string, tier: PromptTier): string | undefined {
  const start = prompt.indexOf(openingOf(tier));
  const end = prompt.lastIndexOf(closingOf(tier));
  return start >= 0 && end > start ? prompt.slice(start, end + closingOf(tier).length) : undefined;
}
