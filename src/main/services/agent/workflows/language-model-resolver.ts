import {
  type ModelCapability,
  type ModelInfo,
  mayBePicked,
} from "../../../../../shared/models/model-info.ts";
import { getStaticModelInfo } from "../../../../../shared/models/static-models.ts";
import type { ProviderModel } from "../../local-models/language-model.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";

export interface ModelRequest {
  /** Without it, the first configured model that will do is taken. */
  readonly modelId?: string;
  readonly providerId?: string;
  readonly capability?: ModelCapability;
  readonly sourcePreference?: "either" | "local" | "cloud";
  /** In tokens. */
  readonly minContextSize?: number;
}

export interface ResolvedModel {
  readonly model: ProviderModel;
  readonly modelInfo: ModelInfo;
  readonly providerId: string;
  readonly local: boolean;
}

type ModelSource = Pick<
  ProviderManager,
  "getModelInfo" | "getAvailableModelInfo" | "isModelAvailable" | "getProvider"
>;

/** Finds the model for a task that says what it needs. So far, all of them name their model or take that of the user. */
export class LanguageModelResolver {
  readonly #providers: ModelSource;

  constructor(providers: ModelSource) {
    this.#providers = providers;
  }

  /** Throws where no model will do. The message begins with a code. */
  resolveLanguageModel(request: ModelRequest): ResolvedModel {
    const modelId = request.modelId?.trim();
    const modelInfo = modelId ? this.#find(modelId, request) : this.#select(request);
    const { id, provider: providerId, local } = modelInfo;
    if (!this.#providers.isModelAvailable(id, providerId)) {
      throw new Error(`MODEL_PROVIDER_UNAVAILABLE: provider ${providerId} is not configured for ${id}`);
    }
    return { model: this.#providers.getProvider(id, { providerId }), modelInfo, providerId, local };
  }

  #find(modelId: string, request: ModelRequest): ModelInfo {
    const modelInfo =
      this.#providers.getModelInfo(modelId, request.providerId) ?? getStaticModelInfo(modelId);
    if (!modelInfo) throw new Error(`MODEL_PROVIDER_UNKNOWN_MODEL: ${modelId}`);
    if (!satisfies(modelInfo, request)) {
      const wanted = describe(request);
      throw new Error(`MODEL_PROVIDER_CAPABILITY_MISMATCH: ${modelId} does not satisfy ${wanted}`);
    }
    return modelInfo;
  }

  #select(request: ModelRequest): ModelInfo {
    const modelInfo = this.#providers
      .getAvailableModelInfo()
      .find((model) => mayBePicked(model.provider) && satisfies(model, request));
    if (modelInfo) return modelInfo;
    const wanted = describe(request);
    throw new Error(`MODEL_PROVIDER_NO_MATCH: no configured language model satisfies ${wanted}`);
  }
}

function satisfies(
  { provider, contextWindow, local, capabilities }: ModelInfo,
  { providerId, minContextSize = 0, sourcePreference = "either", capability = "freeform" }: ModelRequest,
): boolean {
  return (
    (!providerId || provider === providerId) &&
    contextWindow >= minContextSize &&
    (sourcePreference === "either" || local === (sourcePreference === "local")) &&
    capabilities.includes(capability)
  );
}

function describe({
  providerId = "any provider",
  minContextSize = 0,
  sourcePreference = "either",
  capability = "freeform",
}: ModelRequest): string {
  return `${providerId}, ${capability}, source ${sourcePreference}, a context of ${minContextSize} tokens`;
}
