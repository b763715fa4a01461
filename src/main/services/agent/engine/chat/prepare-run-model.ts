import { getStaticModelInfo } from "../../../../../../shared/models/static-models.ts";
import type { AgentRegistry } from "../../agents/agent-registry.ts";
import type { ResolvedAgent } from "../../agents/resolved-agent.ts";
import type { ProviderManager } from "../../providers/provider-manager.ts";
import { type ResolvedRunModel, resolveRunModel } from "../../runs/resolve-run-model.ts";

export interface WantedModel {
  readonly modelId?: string | undefined;
  readonly providerId?: string | undefined;
}

/** The model that answers, also one that is newer than this program. */
export async function prepareRunModel(
  registry: AgentRegistry,
  agent: ResolvedAgent,
  wanted: WantedModel,
): Promise<ResolvedRunModel> {
  const providers = registry.getProviderManager();
  await providers.ensureProvidersInitialized();
  admitWantedModel(providers, agent, wanted);
  return resolveRunModel(providers, agent, wanted.modelId, wanted.providerId);
}

/** Whether the model's provider has a key that nobody has read yet. */
export async function needsUnreadKey(
  providers: ProviderManager,
  { config }: ResolvedAgent,
  { modelId = config.model, providerId }: WantedModel,
): Promise<boolean> {
  await providers.ensureProvidersInitialized();
  const availability = providers.getProviderAvailability();
  const { prefix = "" } = splitModelId(modelId);
  const named = availability.has(prefix) ? prefix : getStaticModelInfo(modelId)?.provider;
  return availability.get(providerId ?? named ?? "")?.runtimeState === "needs-secure-storage";
}

function admitWantedModel(
  providers: ProviderManager,
  { config }: ResolvedAgent,
  { modelId, providerId }: WantedModel,
): void {
  const { prefix, ownId } = splitModelId(modelId ?? config.model);
  const isOwnModel = modelId === undefined && providerId === undefined;
  // Models on this computer can have a slash in their ids too, and must not be asked for elsewhere.
  const named = isOwnModel && !providers.isModelAvailable(config.model) ? prefix : undefined;
  const wantedProviderId = modelId === undefined ? named : providerId;
  if (wantedProviderId === undefined || !providers.hasProvider(wantedProviderId)) return;
  providers.admitPickedModel(wantedProviderId, prefix === wantedProviderId ? ownId : (modelId ?? ownId));
}

function splitModelId(modelId: string): { readonly prefix?: string | undefined; readonly ownId: string } {
  const [, prefix, ownId = modelId] = /^([^/]+)\/(.+)$/s.exec(modelId) ?? [];
  return { prefix, ownId };
}
