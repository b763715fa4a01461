import type { ModelInfo, ProviderType } from "./model-info.ts";
import { MODEL_INFO } from "./model-table.ts";

/** Older names of current models, which stored agents and threads still use. */
export const LEGACY_MODEL_ID_ALIASES: Readonly<Record<string, string>> = {
  "gemini-3-pro": "gemini-3-pro-preview",
  "gemini-3-flash": "gemini-3-flash-preview",
};

/** What the assistant works with until somebody chooses: only this one gives way to others. */
export const BUILT_IN_MODEL_ID = "openai/gpt-5.5";

/** What is tried first where no model was chosen. */
export const PREFERRED_DEFAULT_MODELS: Readonly<Partial<Record<ProviderType, readonly string[]>>> = {
  openai: ["gpt-5.5", "gpt-5.4-mini", "gpt-5.4", "gpt-5.2"],
};

export function resolveLegacyModelId(modelId: string): string {
  return Object.hasOwn(LEGACY_MODEL_ID_ALIASES, modelId) ? LEGACY_MODEL_ID_ALIASES[modelId]! : modelId;
}

export function getStaticModelInfo(modelId: string): ModelInfo | undefined {
  return MODEL_INFO.get(resolveLegacyModelId(modelId));
}

/** The known models of a provider, those with an older name last. */
export function staticModelsForProvider(provider: string): ModelInfo[] {
  const models = [...MODEL_INFO.values()].filter((model) => model.provider === provider);
  return addLegacyModelAliases(models, provider);
}

/** Of models on the internet. Others cost nothing. */
export function isPriceUnknown(provider: string, modelId: string): boolean {
  return staticModelsForProvider(provider).length > 0 && getStaticModelInfo(modelId)?.provider !== provider;
}

export function addLegacyModelAliases(models: readonly ModelInfo[], provider: string): ModelInfo[] {
  const aliases = Object.entries(LEGACY_MODEL_ID_ALIASES).flatMap(([id, currentId]) => {
    const current = MODEL_INFO.get(currentId);
    if (current?.provider !== provider || models.some((model) => model.id === id)) return [];
    return [{ ...current, id, displayName: `${current.displayName} (Legacy ID)` }];
  });
  return [...models, ...aliases];
}

export function pickPreferredModel(
  models: readonly Pick<ModelInfo, "id">[],
  providerType: ProviderType,
): string | undefined {
  const available = new Set(models.map(({ id }) => resolveLegacyModelId(id)));
  return PREFERRED_DEFAULT_MODELS[providerType]?.find((id) => available.has(id)) ?? models[0]?.id;
}
