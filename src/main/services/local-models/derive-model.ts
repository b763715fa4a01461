import type { ProviderModel } from "./language-model.ts";

/** A model that answers in its own way, and says of itself what the given one does. */
export function deriveModel(
  { specificationVersion, provider, modelId, supportedUrls }: ProviderModel,
  answers: Pick<ProviderModel, "doGenerate" | "doStream"> & Partial<Pick<ProviderModel, "provider">>,
): ProviderModel {
  return { specificationVersion, provider, modelId, supportedUrls, ...answers };
}
