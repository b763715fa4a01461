import {
  type CatalogModel,
  type CatalogModelCapabilities,
  type CatalogRuntime,
  catalogKey,
} from "../../../../../shared/models/catalog-model.ts";
import type { ModelInfo } from "../../../../../shared/models/model-info.ts";

/** Leaves out the items from which no entry can be built. */
export function buildEntries<Item>(
  items: readonly Item[],
  build: (item: Item) => CatalogModel,
): CatalogModel[] {
  return items.flatMap((item) => {
    try {
      return build(item);
    } catch {
      return [];
    }
  });
}

/** An entry of a model that its source has listed. */
export function liveEntry(
  runtime: CatalogRuntime,
  providerModelId: string,
  details: Pick<CatalogModel, "displayName" | "recommended" | "executionTargetId"> &
    Partial<Pick<CatalogModel, "capabilities" | "lifecycle">>,
): CatalogModel {
  const key = catalogKey(runtime, providerModelId);
  return { key, runtime, providerModelId, source: "live", authenticated: true, ...details };
}

/** All entries, of those with the same key only the first. */
export function mergeByKey(...lists: readonly (readonly CatalogModel[])[]): CatalogModel[] {
  const byKey = new Map<string, CatalogModel>();
  for (const entry of lists.flat()) if (!byKey.has(entry.key)) byKey.set(entry.key, entry);
  return [...byKey.values()];
}

export function capabilitiesOf({
  contextWindow,
  maxOutput,
  capabilities,
  fileCapabilities,
}: ModelInfo): CatalogModelCapabilities {
  const { imageInput, documentInput } = fileCapabilities;
  return { contextWindow, maxOutput, offers: [...capabilities], imageInput, documentInput };
}
