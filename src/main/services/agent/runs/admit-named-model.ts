import type { ProviderManager } from "../providers/provider-manager.ts";

type Models = Pick<ProviderManager, "isModelAvailable" | "hasProvider" | "admitPickedModel">;

/**
 * Has a model that is newer than this program served by its provider. It is named as "<provider>/<model>", or by its own id
 * beside its provider.
 */
export function admitNamedModel(models: Models, modelId: string | undefined, providerId?: string): void {
  const [, prefix, ownId] = /^([^/]+)\/(.+)$/s.exec(modelId ?? "") ?? [];
  // Models on this computer can have a slash in their own ids, and must not be asked for elsewhere.
  const isKnown = modelId === undefined || (providerId === undefined && models.isModelAvailable(modelId));
  const wantedProviderId = providerId ?? prefix;
  if (isKnown || wantedProviderId === undefined || !models.hasProvider(wantedProviderId)) return;
  models.admitPickedModel(
    wantedProviderId,
    ownId !== undefined && prefix === wantedProviderId ? ownId : modelId,
  );
}
