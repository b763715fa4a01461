/*
 * Joins the raw catalogue, which is asked for without a user, with the choices stored for one. A
 * query fetches both side by side and passes them to computeEffectiveModels; the narrower list of
 * enabled models is derived from that same result. Changes go to the user's curation store, which
 * is made on first use and kept, so that they queue in one place. Refreshes and subscriptions pass
 * straight through to the catalogue service.
 */
import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import type {
  AvailableCatalogModel,
  CustomCatalogModel,
  ModelCatalogCuration,
} from "../../../../../shared/models/model-catalog-curation.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { RawModelCatalogService } from "../raw-model-catalog-service.ts";
import { computeEffectiveModels } from "./compute-effective-models.ts";
import {
  type CatalogModelName,
  ModelCatalogCurationStore,
  type PreferenceGateway,
} from "./model-catalog-curation-store.ts";

export interface ModelCatalogServiceParts {
  readonly catalogService: Pick<RawModelCatalogService, "getRawCatalog" | "refresh" | "subscribe">;
  readonly preferenceGatewayFactory: (userId: string) => PreferenceGateway;
}

export interface AvailableModels {
  readonly models: readonly AvailableCatalogModel[];
  readonly curation: ModelCatalogCuration;
}

/** The models that there are, narrowed and extended by what each user decided. */
export class ModelCatalogService {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.model-catalog");
  readonly #parts: ModelCatalogServiceParts;
  /**
   * One store per user, kept as long as this service. A second store for the same user would have
   * a queue of its own, and changes in the two could overwrite each other.
   */
  readonly #stores = new Map<string, ModelCatalogCurationStore>();

  constructor(parts: ModelCatalogServiceParts) {
    this.#parts = parts;
  }

  getCuration(userId: string): Promise<ModelCatalogCuration> {
    return this.#storeOf(userId).read();
  }

  async getCurated(userId: string): Promise<CatalogModel[]> {
    const { models, curation } = await this.getAvailable(userId);
    // Filters and strips in one pass: a model that is off becomes an empty list, which flatMap
    // removes, and the others lose their enabled flag.
    const curated = models.flatMap(({ enabled, ...model }) => (enabled ? model : []));
    const rawCount = models.filter(({ source }) => source !== "custom").length;
    // An empty raw catalogue is no reason to warn. Five raw models, all off, with no custom one
    // on, give rawCount 5 and an empty result, which is.
    if (rawCount > 0 && curated.length === 0) {
      this.#logger.warn("Curation reduced a non-empty raw catalog to zero effective models (empty picker)", {
        rawCount,
        userEnabledCount: curation.userEnabled.length,
        userDisabledCount: curation.userDisabled.length,
        customCount: curation.customModels.length,
      });
    }
    return curated;
  }

  async getAvailable(userId: string): Promise<AvailableModels> {
    const [raw, curation] = await Promise.all([
      this.#parts.catalogService.getRawCatalog(),
      this.getCuration(userId),
    ]);
    // Returned with the very curation it was computed from, so the two can't disagree.
    return { models: computeEffectiveModels(raw.models, curation), curation };
  }

  setCuration(
    userId: string,
    choices: Pick<ModelCatalogCuration, "userEnabled" | "userDisabled">,
  ): Promise<ModelCatalogCuration> {
    return this.#storeOf(userId).setCuration(choices);
  }

  addCustom(userId: string, model: CustomCatalogModel): Promise<ModelCatalogCuration> {
    return this.#storeOf(userId).addCustom(model);
  }

  removeCustom(userId: string, model: CatalogModelName): Promise<ModelCatalogCuration> {
    return this.#storeOf(userId).removeCustom(model);
  }

  async refresh(): Promise<void> {
    await this.#parts.catalogService.refresh();
  }

  onCatalogUpdated(listener: () => void): () => void {
    return this.#parts.catalogService.subscribe(() => listener());
  }

  #storeOf(userId: string): ModelCatalogCurationStore {
    let store = this.#stores.get(userId);
    if (!store) {
      store = new ModelCatalogCurationStore(this.#parts.preferenceGatewayFactory(userId));
      this.#stores.set(userId, store);
    }
    return store;
  }
}
