import type { ProviderManager } from "../providers/provider-manager.ts";

/** "openai/gpt-5.5" becomes "gpt-5.5" where OpenAI serves it. Some models have a slash in their own id. */
export function normalizeAgentModelId(
  modelId: string,
  models: Pick<ProviderManager, "isModelAvailable">,
): string {
  if (models.isModelAvailable(modelId)) return modelId;
  const [, providerId = "", ownId = modelId] = /^([^/]+)\/(.+)$/s.exec(modelId) ?? [];
  return providerId && models.isModelAvailable(ownId, providerId) ? ownId : modelId;
}
