import type { ModelInfo } from "../../../../../shared/models/model-info.ts";
import { getStaticModelInfo } from "../../../../../shared/models/static-models.ts";
import type { ProviderModel } from "../../local-models/language-model.ts";
import type { ResolvedAgent } from "../agents/resolved-agent.ts";
import type { ModelMetadataSource } from "../memory/history/budget/context-budget.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";

type Models = Pick<ProviderManager, "getAllProviders" | "isModelAvailable" | "getModelInfo" | "getProvider">;

export interface QualifiedModelId {
  readonly modelId: string;
  readonly providerId: string | null;
}

export interface ModelContextInfo {
  readonly modelInfo: ModelInfo | undefined;
  readonly modelInfoSource: ModelMetadataSource;
  readonly providerId: string | null;
}

export interface ResolvedRunModel extends ModelContextInfo {
  readonly model: ProviderModel;
}

/** As conversations and agents keep it: "openai/gpt-5.5". */
export function nameRunModel({ model, modelInfo, providerId }: ResolvedRunModel): string {
  const provider = providerId ?? modelInfo?.provider;
  return provider ? `${provider}/${model.modelId}` : model.modelId;
}

/** "openai/gpt-5.5" names a provider as well. Some models have a slash in their own id. */
export function splitQualifiedModelId(
  modelId: string,
  models: Pick<Models, "getAllProviders" | "isModelAvailable">,
): QualifiedModelId {
  const [, providerId = "", ownId = ""] = /^([^/]+)\/(.+)$/s.exec(modelId) ?? [];
  const isQualified = models.getAllProviders().has(providerId) && models.isModelAvailable(ownId, providerId);
  return isQualified ? { modelId: ownId, providerId } : { modelId, providerId: null };
}

/** What is known of a model, and from whom. */
export function resolveModelContextInfo(
  models: Pick<Models, "getModelInfo">,
  modelId: string,
  providerId: string | null = null,
): ModelContextInfo {
  const catalog = getStaticModelInfo(modelId);
  const provided = models.getModelInfo(modelId, providerId ?? undefined);
  const fromCatalog = { modelInfo: catalog, modelInfoSource: "catalog-metadata" } as const;
  if (providerId !== null) {
    if (!provided && catalog?.provider === providerId) return { ...fromCatalog, providerId };
    const modelInfoSource = provided ? "provider-metadata" : "fallback";
    return { modelInfo: provided, modelInfoSource, providerId };
  }
  if (provided && !isAlike(provided, catalog)) {
    return { modelInfo: provided, modelInfoSource: "provider-metadata", providerId: provided.provider };
  }
  return catalog
    ? { ...fromCatalog, providerId: catalog.provider }
    : { modelInfo: undefined, modelInfoSource: "fallback", providerId: null };
}

/** The model that is asked for, or the agent's own. Throws where no provider can serve it. */
export function resolveRunModel(
  models: Models,
  agent: Pick<ResolvedAgent, "config" | "resolveModel">,
  requestedModelId?: string,
  requestedProviderId?: string,
): ResolvedRunModel {
  const split = splitQualifiedModelId(requestedModelId ?? agent.config.model, models);
  const providerId = requestedProviderId ?? split.providerId;
  const model =
    requestedModelId !== undefined || providerId !== null
      ? models.getProvider(split.modelId, providerId === null ? {} : { providerId })
      : agent.resolveModel();
  return { ...resolveModelContextInfo(models, model.modelId, providerId), model };
}

function isAlike(one: ModelInfo, other: ModelInfo | undefined): boolean {
  return (
    one.provider === other?.provider &&
    one.contextWindow === other.contextWindow &&
    one.maxOutput === other.maxOutput
  );
}
