import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import type { ModelInfo } from "../../../../../shared/models/model-info.ts";
import { buildEntries, capabilitiesOf, liveEntry } from "./build-entries.ts";

export interface LocalCatalogModels {
  readonly localGemma: { readonly available: boolean; listModels(): readonly ModelInfo[] };
  readonly localServer: {
    readonly reachable: boolean;
    /** Under which the server is registered. */
    readonly providerId?: string | undefined;
    readonly modelIds: readonly string[];
  };
}

/** The models on the user's computer. All of them are on from the start. */
export async function enumerateInternalLocalModels({
  localGemma,
  localServer,
}: LocalCatalogModels): Promise<CatalogModel[]> {
  const { reachable, providerId, modelIds } = localServer;
  return [
    ...(localGemma.available ? buildEntries(localGemma.listModels(), gemmaEntry) : []),
    ...(reachable && providerId ? buildEntries(modelIds, (id) => serverEntry(providerId, id)) : []),
  ];
}

function gemmaEntry(model: ModelInfo): CatalogModel {
  const { id, displayName } = model;
  if (!id) throw new Error("local-gemma model is missing an id");
  return liveEntry("internal-local", id, {
    displayName,
    capabilities: capabilitiesOf(model),
    recommended: true,
    executionTargetId: `local-gemma:${id}`,
  });
}

function serverEntry(providerId: string, id: string): CatalogModel {
  if (!id) throw new Error("local-server model id is empty");
  return liveEntry("internal-local", id, {
    displayName: id,
    recommended: true,
    executionTargetId: `${providerId}:${id}`,
  });
}
