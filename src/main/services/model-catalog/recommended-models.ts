import {
  type CatalogModel,
  type CatalogRuntime,
  catalogKey,
} from "../../../../shared/models/catalog-model.ts";

type ExternalRuntime = Extract<CatalogRuntime, `external-${string}`>;

const RECOMMENDED: Readonly<Partial<Record<CatalogRuntime, readonly string[]>>> = {
  "internal-cloud": [
    "gpt-5.5",
    "gpt-5.4",
    "gpt-5.4-mini",
    "gemini-3-pro-preview",
    "gemini-3-flash-preview",
    "claude-sonnet-4-6",
    "claude-opus-4-6",
    "claude-haiku-4-5-20251001",
    "grok-4",
    "grok-4.1-fast",
  ],
  "external-codex": ["gpt-5.5", "gpt-5.4", "gpt-5.4-mini"],
  "external-claude": ["default", "sonnet", "opus", "haiku"],
};

/** The models on the internet that are on until the user decides otherwise. Local ones always are. */
export const RECOMMENDED_KEYS: ReadonlySet<string> = new Set(
  Object.entries(RECOMMENDED).flatMap(([runtime, ids]) =>
    ids.map((id) => catalogKey(runtime as CatalogRuntime, id)),
  ),
);

const SEEDS: Readonly<Record<ExternalRuntime, readonly (readonly [id: string, displayName: string])[]>> = {
  "external-codex": [
    ["gpt-5.5", "GPT-5.5"],
    ["gpt-5.4", "GPT-5.4"],
    ["gpt-5.4-mini", "GPT-5.4 mini"],
  ],
  "external-claude": [
    ["sonnet", "Claude Sonnet"],
    ["opus", "Claude Opus"],
    ["haiku", "Claude Haiku"],
  ],
};

/** What an agent program surely has, for when it can't list its models. */
export function curatedSeed(runtime: ExternalRuntime, instanceId: string): CatalogModel[] {
  return SEEDS[runtime].map(([providerModelId, displayName]) => {
    const key = catalogKey(runtime, providerModelId);
    return {
      key,
      runtime,
      providerModelId,
      displayName,
      source: "seed",
      authenticated: true,
      recommended: RECOMMENDED_KEYS.has(key),
      executionTargetId: instanceId,
    };
  });
}
