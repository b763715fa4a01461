/** In the order in which a model reads them, and of the weight that it gives them. */
export const PROMPT_TIERS = ["system", "developer", "user"] as const;
export type PromptTier = (typeof PROMPT_TIERS)[number];

/** A standing text of a run's system prompt. */
export interface PromptContribution {
  readonly id: string;
  readonly tier: PromptTier;
  /** Its place within the tier: the lowest comes first. */
  readonly priority: number;
  /** Who may change it. */
  readonly mutableBy: PromptTier;
  /** Who has made it. */
  readonly source: string;
  readonly content: string;
}

/** Whether the text was too long by itself, or together with those before it. */
export type TruncationReason = "char-cap-truncation" | "total-char-cap-truncation";

/** What else is known of the contributions, by their ids. */
export interface PromptLayerIndex {
  readonly contributionsById: Readonly<Record<string, PromptLayerEntry>>;
}

export interface PromptLayerEntry {
  /** The project's document that the text is from. */
  readonly documentViewId?: string;
  readonly truncationReason?: TruncationReason;
}

/** Fails with the first fault. */
export function validatePromptContribution(
  contribution: Readonly<Partial<Record<keyof PromptContribution, unknown>>>,
): void {
  const { id, tier, priority, mutableBy, source, content } = contribution;
  if (typeof id !== "string" || id === "") {
    throw new Error('PromptContribution is missing required field "id"');
  }
  const refuse = (fault: string) => {
    throw new Error(`PromptContribution ${id} ${fault}`);
  };
  if (!isTier(tier)) refuse(`has invalid tier "${tier}"`);
  if (typeof priority !== "number" || Number.isNaN(priority)) refuse("has invalid priority");
  if (!isTier(mutableBy)) refuse(`has invalid mutableBy "${mutableBy}"`);
  if (typeof source !== "string") refuse('is missing required field "source"');
  if (typeof content !== "string") refuse('is missing required field "content"');
}

/** What says nothing takes no part in the prompt. */
export function saysSomething({ content }: Pick<PromptContribution, "content">): boolean {
  return content.trim() !== "";
}

function isTier(value: unknown): value is PromptTier {
  return PROMPT_TIERS.some((tier) => tier === value);
}
