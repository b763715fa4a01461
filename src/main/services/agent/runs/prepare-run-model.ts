import { getStaticModelInfo } from "../../../../../shared/models/static-models.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import type { ResolvedAgent } from "../agents/resolved-agent.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";
import { admitNamedModel } from "./admit-named-model.ts";
import { type ResolvedRunModel, resolveRunModel } from "./resolve-run-model.ts";

export interface WantedModel {
  readonly modelId?: string | undefined;
  readonly providerId?: string | undefined;
}

/** The model that answers, also one that is newer than this program. */
export async function prepareRunModel(
  registry: AgentRegistry,
  agent: ResolvedAgent,
  { modelId, providerId }: WantedModel = {},
): Promise<ResolvedRunModel> {
  const providers = registry.getProviderManager();
  await providers.ensureProvidersInitialized();
  if (modelId === undefined) admitNamedModel(providers, agent.config.model);
  else admitNamedModel(providers, modelId, providerId);
  return resolveRunModel(providers, agent, modelId, providerId);
}

/** Whether the model's provider has a key that nobody has read yet. */
export async function needsUnreadKey(
  providers: ProviderManager,
  { config }: ResolvedAgent,
  { modelId = config.model, providerId }: WantedModel,
): Promise<boolean> {
  await providers.ensureProvidersInitialized();
  const availability = providers.getProviderAvailability();
  const [prefix = ""] = modelId.split("/", 1);
  const named = availability.has(prefix) ? prefix : getStaticModelInfo(modelId)?.provider;
  return availability.get(providerId ?? named ?? "")?.runtimeState === "needs-secure-storage";
}
