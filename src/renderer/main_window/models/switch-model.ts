import { type CatalogModel, catalogKey } from "../../../../shared/models/catalog-model.ts";
import type {
  AvailableCatalogModel,
  ModelCatalogCuration,
} from "../../../../shared/models/model-catalog-curation.ts";
import { toModelId } from "./model-id.ts";

interface Catalog {
  readonly models: readonly AvailableCatalogModel[];
  readonly curation: ModelCatalogCuration;
}

/** The catalogue with one model on or off. Only what differs from how it is by itself is written down. */
export function switchModel(
  { models, curation }: Catalog,
  model: AvailableCatalogModel,
  isEnabled: boolean,
): Catalog {
  const { key, recommended } = model;
  const added = findAdded(model, curation);
  const isOnByItself = recommended || added.length > 0;
  const keys = [...new Set([key, ...added])];
  const without = (others: readonly string[]) => others.filter((other) => !keys.includes(other));
  const userEnabled = without(curation.userEnabled);
  const userDisabled = without(curation.userDisabled);
  if (isEnabled && !isOnByItself) userEnabled.push(key);
  if (!isEnabled && isOnByItself) userDisabled.push(...keys);
  return {
    models: models.map((other) => (other.key === key ? { ...other, enabled: isEnabled } : other)),
    curation: { ...curation, userEnabled, userDisabled },
  };
}

/**
 * The keys under which the user has added the model. Its service may list it under another one by now, and the added one
 * stands in the list again whenever the service can't be asked.
 */
function findAdded(model: CatalogModel, { customModels }: ModelCatalogCuration): readonly string[] {
  const names = [model.key, catalogKey(model.runtime, toModelId(model))];
  return customModels
    .map(({ runtime, providerModelId }) => catalogKey(runtime, providerModelId))
    .filter((key) => names.includes(key));
}
