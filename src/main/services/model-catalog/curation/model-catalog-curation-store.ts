/*
 * Reads one user's model choices through a gateway, checks them against a schema and writes
 * changed versions back. The three changing methods each hand a function to one private method,
 * which reads afresh, applies it and writes the whole value. Those steps are chained on one
 * promise per store, so changes made through the same store don't overlap. A plain read stays
 * outside the chain and doesn't wait for changes under way.
 */
import { catalogKey } from "../../../../../shared/models/catalog-model.ts";
import {
  type CustomCatalogModel,
  type ModelCatalogCuration,
  ModelCatalogCurationSchema,
} from "../../../../../shared/models/model-catalog-curation.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";

/** Where one user's choices are kept. */
export interface PreferenceGateway {
  read(): Promise<unknown>;
  write(value: ModelCatalogCuration): Promise<void>;
}

export type CatalogModelName = Pick<CustomCatalogModel, "runtime" | "providerModelId">;

const logger = OTelLoggerFactory.getLogger("kestrune.services.model-catalog");

/** One user's choices of models. Its changes run one after the other, so that none undoes another. */
export class ModelCatalogCurationStore {
  readonly #gateway: PreferenceGateway;
  /**
   * The tail of the queue. It never rejects, since what a change leaves here has its failure
   * caught.
   */
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor(gateway: PreferenceGateway) {
    this.#gateway = gateway;
  }

  async read(): Promise<ModelCatalogCuration> {
    const stored = await this.#gateway.read();
    const nothing = { userEnabled: [], userDisabled: [], customModels: [] };
    if (stored === undefined || stored === null) return nothing;
    // A value that fails the schema counts as no choices, like a missing one; the log gets the
    // number of issues, not the content.
    const { data, error } = ModelCatalogCurationSchema.safeParse(stored);
    if (error) {
      logger.debug("Corrupt modelCatalog.curation preference; using empty overrides", {
        issueCount: error.issues.length,
      });
    }
    return data ?? nothing;
  }

  setCuration({
    userEnabled,
    userDisabled,
  }: Readonly<Record<"userEnabled" | "userDisabled", readonly string[]>>): Promise<ModelCatalogCuration> {
    return this.#change((current) => ({
      ...current,
      userEnabled: [...userEnabled],
      userDisabled: [...userDisabled],
    }));
  }

  addCustom({ runtime, providerModelId, displayName }: CustomCatalogModel): Promise<ModelCatalogCuration> {
    // An empty or missing name leaves no displayName field. Adding A again to [A, B] gives [B, A],
    // with A's new name.
    const added = { runtime, providerModelId, ...(displayName && { displayName }) };
    return this.#change((current) => ({
      ...current,
      customModels: [...current.customModels.filter((model) => !isSame(model, added)), added],
    }));
  }

  removeCustom(removed: CatalogModelName): Promise<ModelCatalogCuration> {
    // The key goes from both lists too, so the same model added later starts without an old
    // choice.
    const key = catalogKey(removed.runtime, removed.providerModelId);
    return this.#change(({ userEnabled, userDisabled, customModels }) => ({
      userEnabled: userEnabled.filter((enabled) => enabled !== key),
      userDisabled: userDisabled.filter((disabled) => disabled !== key),
      customModels: customModels.filter((model) => !isSame(model, removed)),
    }));
  }

  #change(change: (current: ModelCatalogCuration) => ModelCatalogCuration): Promise<ModelCatalogCuration> {
    const changed = this.#lastChange.then(async () => {
      // Read inside the queued step: read any earlier, it would miss what the change before it
      // wrote.
      const curation = change(await this.read());
      await this.#gateway.write(curation);
      return curation;
    });
    // Only its own caller learns of a failure; the next change goes on.
    this.#lastChange = changed.catch(() => {});
    return changed;
  }
}

function isSame(a: CatalogModelName, b: CatalogModelName): boolean {
  return a.runtime === b.runtime && a.providerModelId === b.providerModelId;
}
