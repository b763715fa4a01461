import type { CatalogModel } from "../../../../shared/models/catalog-model.ts";
import type { SelectOption } from "../primitives/select.tsx";
import { describeModel } from "./describe-model.ts";
import { isOutsideModel, providerOf } from "./model-id.ts";

/** Where models run, in the order in which menus show them. */
const PLACES = [
  { id: "local-gemma", name: "In Kestrune", isLocal: true },
  { id: "local-server", name: "Model server on this computer", isLocal: true },
  { id: "openai", name: "OpenAI", isLocal: false },
  { id: "google", name: "Google Gemini", isLocal: false },
  { id: "anthropic", name: "Anthropic", isLocal: false },
  { id: "xai", name: "xAI", isLocal: false },
  { id: "ollama-cloud", name: "Ollama’s cloud", isLocal: false },
  { id: "external-codex", name: "Codex", isLocal: false },
  { id: "external-claude", name: "Claude Code", isLocal: false },
] as const;

export type ModelPlace = (typeof PLACES)[number];

export const nameProvider = (provider: string): string =>
  PLACES.find(({ id }) => id === provider)?.name ?? "the internet";

export interface ModelMenuGroup<Model extends CatalogModel = CatalogModel> {
  readonly place: ModelPlace;
  /** By the keys of the models. */
  readonly options: readonly (SelectOption & { readonly model: Model })[];
}

/** The entries of a menu of models, in groups by where the models run. */
export function modelMenuOptions<Model extends CatalogModel>(
  models: readonly Model[],
): readonly ModelMenuGroup<Model>[] {
  const byPlace = Map.groupBy(models, placeIdOf);
  return PLACES.flatMap((place) => {
    const options = byPlace
      .get(place.id)
      ?.map((model) => ({ value: model.key, label: model.displayName, hint: describeModel(model), model }));
    return options ? { place, options } : [];
  });
}

/** Agent programs bring their own models; all others are reached through a provider. */
const placeIdOf = (model: CatalogModel): string =>
  isOutsideModel(model) ? model.runtime : providerOf(model);
