/** What the window asks about the models that the user can pick. */
export const ModelCatalogIpcChannel = {
  /** The models that are on. */
  GET_CURATED: "model-catalog:get-curated",
  /** All of them, with the user's choices. */
  GET_AVAILABLE: "model-catalog:get-available",
  GET_CURATION: "model-catalog:get-curation",
  SET_CURATION: "model-catalog:set-curation",
  ADD_CUSTOM: "model-catalog:add-custom",
  REMOVE_CUSTOM: "model-catalog:remove-custom",
  /** Answers at once; the new catalogue is announced. */
  REFRESH: "model-catalog:refresh",
} as const;

export const ModelCatalogEventType = { UPDATED: "model.catalog.updated" } as const;

export const ModelCatalogRendererChannel = {
  /** Carries a `ModelCatalogUpdate`: the catalogue is to be asked for again. */
  UPDATED: "model.catalog.updated",
} as const;

export interface ModelCatalogUpdate {
  readonly reason: "refresh" | "auth-change" | "curation";
}
