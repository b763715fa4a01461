/*
 * Finds out how many tokens a model may read and write from nothing but its name. The tidied name
 * is sought by exact id in the shared model table, and only then tried against an ordered list of
 * patterns. A name that fits neither comes back as unknown instead of with guessed limits.
 */
import { MODEL_INFO } from "../../../../../../../shared/models/model-table.ts";

interface ModelLimits {
  /** In tokens, as is `maxOutput`. */
  readonly contextWindow: number;
  readonly maxOutput: number;
}

export type ExternalModelBudget =
  | { readonly source: "unknown" }
  | (ModelLimits & { readonly source: "known"; readonly matchedModelId: string });

interface PatternRule {
  readonly label: string;
  readonly pattern: RegExp;
  readonly budget: ModelLimits;
}

/**
 * Keys are in lower case because the name looked up is too. Should two ids differ only in case,
 * the later model holds.
 */
const KNOWN_MODELS: ReadonlyMap<string, ModelLimits> = new Map(
  [...MODEL_INFO.values()].map((model) => [model.id.toLowerCase(), model]),
);

// Programs outside name their models with dates, short names and variants. The first rule that fits holds.
const PATTERN_RULES: readonly PatternRule[] = [
  rule("claude-1m", /(claude|sonnet|opus).*\[1m\]/, 1_000_000, 64_000),
  rule("claude", /claude|^(sonnet|opus|haiku|opusplan)\b/, 200_000, 64_000),
  rule("gpt-5-chat", /^gpt-5.*chat/, 128_000, 16_384),
  rule("gpt-5", /^gpt-5|codex/, 400_000, 128_000),
  rule("gpt-4.1", /^gpt-4\.1/, 1_047_576, 32_768),
  rule("gpt-4o", /^gpt-4o/, 128_000, 16_384),
  rule("o-series", /^o[134]\b/, 200_000, 100_000),
  rule("gemini", /^gemini-[23]/, 1_048_576, 65_536),
  rule("grok-4-fast", /^grok-4.*fast/, 2_000_000, 30_000),
  rule("grok", /^grok-(4|code)/, 256_000, 10_000),
];

/** How much a model of a program outside can read, which no provider of ours describes. */
export function resolveExternalModelBudget(modelId: unknown): ExternalModelBudget {
  const id = typeof modelId === "string" ? modelId.trim().toLowerCase() : "";
  const known = KNOWN_MODELS.get(id);
  if (known) return describe(known, id);
  // If the table lacks "sonnet[1m]", both Claude rules fit it and the first gives 1,000,000
  // tokens; with their order swapped it would get 200,000. The rule's label is then reported in
  // place of a model id.
  const match = PATTERN_RULES.find(({ pattern }) => pattern.test(id));
  return match ? describe(match.budget, match.label) : { source: "unknown" };
}

function describe({ contextWindow, maxOutput }: ModelLimits, matchedModelId: string): ExternalModelBudget {
  return { source: "known", contextWindow, maxOutput, matchedModelId };
}

function rule(label: string, pattern: RegExp, contextWindow: number, maxOutput: number): PatternRule {
  return { label, pattern, budget: { contextWindow, maxOutput } };
}
