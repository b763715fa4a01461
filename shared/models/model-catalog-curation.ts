import { z } from "zod";
import { CATALOG_RUNTIMES, type CatalogModel } from "./catalog-model.ts";

/** A model that the user has added because no list has it. */
export const CustomCatalogModelSchema = z.object({
  runtime: z.enum(CATALOG_RUNTIMES),
  providerModelId: z.string().min(1),
  displayName: z.string().optional(),
});
export type CustomCatalogModel = z.output<typeof CustomCatalogModelSchema>;

/** What one user decided about the models, as it is stored. The keys are those of `catalogKey`. */
export const ModelCatalogCurationSchema = z.object({
  userEnabled: z.array(z.string()),
  userDisabled: z.array(z.string()),
  /** In the order in which they were added. */
  customModels: z.array(CustomCatalogModelSchema),
});
export type ModelCatalogCuration = z.output<typeof ModelCatalogCurationSchema>;

export type AvailableCatalogModel = CatalogModel & { readonly enabled: boolean };
