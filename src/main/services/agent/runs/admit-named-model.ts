import type { ProviderManager } from "../providers/provider-manager.ts";

type Models = Pick<ProviderManager, "isModelAvailable" | "hasProvider" | "admitPickedModel">;

/** Conversations keep "<provider>/<model>", and the model can be newer than this program. */
export function admitNamedModel(models: Models, modelId: string | undefined): void {
  const [, providerId, ownId] = /^([^/]+)\/(.+)$/s.exec(modelId ?? "") ?? [];
  if (!modelId || !providerId || !ownId) return;
  // Models on this computer can have a slash in their own ids.
  if (models.isModelAvailable(modelId) || !models.hasProvider(providerId)) return;
  models.admitPickedModel(providerId, ownId);
}
