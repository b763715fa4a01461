import type { CatalogRuntime } from "../../../../../shared/models/catalog-model.ts";
import type { CustomCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import type { ModelPlace } from "../../models/model-menu-options.ts";

const LOCAL: readonly string[] = ["local-server", "local-gemma"];

/** A model is found by its id, which says whose it is where several providers share one way to their models. */
export function nameCustomModel(
  place: ModelPlace["id"],
  id: string,
): Pick<CustomCatalogModel, "runtime" | "providerModelId"> {
  if (place === "external-codex" || place === "external-claude")
    return { runtime: place, providerModelId: id };
  const runtime: CatalogRuntime = LOCAL.includes(place) ? "internal-local" : "internal-cloud";
  return { runtime, providerModelId: `${place}/${id}` };
}
