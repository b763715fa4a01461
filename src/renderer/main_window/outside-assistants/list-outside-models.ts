import type { ProviderInstance } from "../../../../shared/external-agent/provider-instance.ts";
import { catalogKey } from "../../../../shared/models/catalog-model.ts";
import type { AvailableCatalogModel } from "../../../../shared/models/model-catalog-curation.ts";
import { readOutsideModel } from "../models/model-id.ts";
import type { ModelCatalog } from "../models/use-model-catalog.ts";

/** The models with which assistants outside can answer, and the one with which they have answered in a conversation. */
export function listOutsideModels(
  catalog: ModelCatalog,
  assistants: readonly ProviderInstance[],
  modelOfConversation: string | undefined,
): readonly AvailableCatalogModel[] {
  const { instanceId, model } = readOutsideModel(modelOfConversation) ?? {};
  return assistants.flatMap((assistant) => {
    const offered = listOffered(catalog, assistant);
    if (instanceId !== assistant.id || !model) return offered;
    const isListed = offered.some(({ providerModelId }) => providerModelId === model);
    return isListed ? offered : [...offered, describe(catalog, assistant, model)];
  });
}

function listOffered(
  { models, curation }: ModelCatalog,
  { id, model }: ProviderInstance,
): readonly AvailableCatalogModel[] {
  const own = models.filter(({ executionTargetId }) => executionTargetId === id);
  const chosen = own.filter(({ providerModelId }) => providerModelId === model);
  if (chosen.length > 0) return chosen;
  const enabled = own.filter((each) => each.enabled);
  if (enabled.length > 0) return enabled;
  // Of models that nobody knows yet, none is recommended, and the assistant can answer all the same.
  return own.filter(({ key }) => !curation.userDisabled.includes(key)).slice(0, 1);
}

/** What an assistant can do is only known once it was started, and the conversation is open before that. */
function describe(
  { models }: ModelCatalog,
  { id: executionTargetId, providerKind }: ProviderInstance,
  providerModelId: string,
): AvailableCatalogModel {
  const runtime = `external-${providerKind}` as const;
  const key = catalogKey(runtime, providerModelId);
  const known = models.find((model) => model.key === key && model.executionTargetId === executionTargetId);
  return (
    known ?? {
      key,
      runtime,
      providerModelId,
      displayName: providerModelId,
      executionTargetId,
      source: "seed",
      authenticated: true,
      recommended: true,
      enabled: true,
    }
  );
}
