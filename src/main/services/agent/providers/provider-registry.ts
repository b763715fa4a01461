/*
 * Keeps provider configs and their clients in two maps under the same keys, and leads from a model
 * id to the client that serves it. A config may stand without a client; its models are then found
 * by findConfiguredModel but refused by locate. Two ids count as the same model when they are
 * equal or when resolveLegacyModelId turns both into the same one.
 */
import { type ModelInfo, mayBePicked, type ProviderType } from "../../../../../shared/models/model-info.ts";
import {
  getStaticModelInfo,
  pickPreferredModel,
  resolveLegacyModelId,
} from "../../../../../shared/models/static-models.ts";
import type { ProviderConfig } from "./provider-config.ts";
import type { ProviderInstance } from "./provider-instance.ts";

export interface ConfiguredModel {
  readonly providerKey: string;
  readonly config: ProviderConfig;
  readonly model: ModelInfo;
}

export interface LocatedModel {
  readonly type: ProviderType;
  readonly info: ModelInfo;
  readonly instance: ProviderInstance;
  /** As the provider knows the model. */
  readonly id: string;
}

/** The providers by their keys, in the order in which they were registered. */
export class ProviderRegistry {
  readonly configs = new Map<string, ProviderConfig>();
  readonly instances = new Map<string, ProviderInstance>();

  /** Replaces an earlier registration. Without a client the provider's models are known and can't be used. */
  set(providerKey: string, config: ProviderConfig, instance?: ProviderInstance): void {
    // A key that is set again keeps its old place in the Map, so registering a provider anew
    // doesn't make it the latest.
    this.configs.set(providerKey, config);
    if (instance) this.instances.set(providerKey, instance);
    else this.instances.delete(providerKey);
  }

  delete(providerKey: string): boolean {
    this.instances.delete(providerKey);
    return this.configs.delete(providerKey);
  }

  /** Takes over what another registry has under this key, be it nothing. */
  copy(providerKey: string, { configs, instances }: ProviderRegistry): void {
    const config = configs.get(providerKey);
    if (config) this.set(providerKey, config, instances.get(providerKey));
    else this.delete(providerKey);
  }

  /** Has a registered provider serve those models too that it doesn't list. */
  addModels(providerKey: string, further: readonly ModelInfo[]): void {
    const config = this.configs.get(providerKey);
    if (!config) return;
    const models = config.models ?? [];
    const unknown = further.filter(({ id }) => !models.some((model) => isSameModel(model.id, id)));
    // Writes a new config instead of changing the list, so a config handed out earlier stays as it
    // was.
    this.configs.set(providerKey, { ...config, models: [...models, ...unknown] });
  }

  findConfiguredModel(modelId: string, providerId?: string): ConfiguredModel | undefined {
    // A model from the static table is looked for at its own provider only, even if a local server
    // lists the same id. For an unknown id all are searched: registered as a, b, c, they are asked
    // c, b, a.
    const key = providerId ?? getStaticModelInfo(modelId)?.provider;
    // The latest registration first.
    const providerKeys = key === undefined ? [...this.configs.keys()].reverse() : [key];
    for (const providerKey of providerKeys) {
      const config = this.configs.get(providerKey);
      const model = config?.models?.find(({ id }) => isSameModel(id, modelId));
      if (config && model) return { providerKey, config, model };
    }
    return undefined;
  }

  /** Throws where no provider can serve the model. */
  locate(modelId: string, providerId?: string): LocatedModel {
    const found = this.findConfiguredModel(modelId, providerId);
    // The fallbacks also serve the errors: a known model whose provider lacks a client is reported
    // as that, not as unknown.
    const key = providerId ?? found?.providerKey ?? getStaticModelInfo(modelId)?.provider;
    const config = key === undefined ? undefined : this.configs.get(key);
    if (key === undefined || !config) {
      const wanted = providerId === undefined ? modelId : `${providerId}:${modelId}`;
      throw new Error(`No provider found for model: ${wanted}`);
    }
    const instance = this.instances.get(key);
    if (!instance) throw new Error(`Provider ${key} not configured for model: ${modelId}`);
    if (!found) throw new Error(`Model ${modelId} is not configured for provider ${key}`);
    // Cloud providers get the current id in place of an old one; a server with its own address
    // gets the id exactly as it lists it.
    const id = config.baseUrl === undefined ? resolveLegacyModelId(modelId) : found.model.id;
    return { type: config.type, info: found.model, instance, id };
  }

  findFirstModel(defaultProvider: string): string | undefined {
    const first = this.configs.get(defaultProvider);
    const others = [...this.configs.values()].filter(({ id }) => id !== defaultProvider);
    // The default comes first, then the others in order of registration. Providers without models
    // are passed over, and a client is not asked for.
    for (const { type, models = [] } of first ? [first, ...others] : others) {
      if (models.length > 0 && mayBePicked(type)) return pickPreferredModel(models, type);
    }
    return undefined;
  }
}

function isSameModel(id: string, wantedId: string): boolean {
  return id === wantedId || resolveLegacyModelId(id) === resolveLegacyModelId(wantedId);
}
