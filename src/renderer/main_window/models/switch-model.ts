import type {
  AvailableCatalogModel,
  ModelCatalogCuration,
} from "../../../../shared/models/model-catalog-curation.ts";

interface Catalog {
  readonly models: readonly AvailableCatalogModel[];
  readonly curation: ModelCatalogCuration;
}

/**
 * The catalogue with one model on or off. What is off is always written down: a model that isn't recommended can be on because it
 * was added by hand before its service listed it.
 */
export function switchModel(
  { models, curation }: Catalog,
  { key, recommended, source }: AvailableCatalogModel,
  isEnabled: boolean,
): Catalog {
  const isOnByItself = recommended || source === "custom";
  const without = (keys: readonly string[]) => keys.filter((other) => other !== key);
  const userEnabled = without(curation.userEnabled);
  const userDisabled = without(curation.userDisabled);
  if (isEnabled && !isOnByItself) userEnabled.push(key);
  if (!isEnabled) userDisabled.push(key);
  return {
    models: models.map((model) => (model.key === key ? { ...model, enabled: isEnabled } : model)),
    curation: { ...curation, userEnabled, userDisabled },
  };
}
