import type { ProviderManager } from "../providers/provider-manager.ts";

/** "openai/gpt-5.5" becomes "gpt-5.5" where OpenAI is a provider. Some models have a slash in their own id. */
export function normalizeAgentModelId(
  modelId: string,
  models: Pick<ProviderManager, "isModelAvailable" | "getAllProviders">,
): string {
  if (models.isModelAvailable(modelId)) return modelId;
  const [, providerId = "", ownId = modelId] = /^([^/]+)\/(.+)$/s.exec(modelId) ?? [];
  return models.getAllProviders().has(providerId) ? ownId : modelId;
}
