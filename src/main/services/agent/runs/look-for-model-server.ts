import { OLLAMA_CLOUD, PROVIDER_TYPES, type ProviderType } from "../../../../../shared/models/model-info.ts";
import { getStaticModelInfo } from "../../../../../shared/models/static-models.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";

const OF_SERVER: readonly (ProviderType | undefined)[] = ["local-server", OLLAMA_CLOUD, undefined];

/**
 * For a model that isn't registered: the user's model server may have been started, or got the model, since somebody last
 * looked. Nothing is asked for a model that no such server can have.
 */
export async function lookForModelServer(
  providers: Pick<ProviderManager, "refreshLocalServerModels">,
  { modelId, providerId }: { readonly modelId: string; readonly providerId?: string | undefined },
): Promise<void> {
  const named = providerId ?? modelId.split("/", 1)[0];
  const provider = PROVIDER_TYPES.find((type) => type === named) ?? getStaticModelInfo(modelId)?.provider;
  if (OF_SERVER.includes(provider)) await providers.refreshLocalServerModels();
}
