import type { CatalogModel, CatalogRuntime } from "../../../../../shared/models/catalog-model.ts";
import { type ModelInfo, OLLAMA_CLOUD } from "../../../../../shared/models/model-info.ts";
import { buildEntries, capabilitiesOf, liveEntry } from "./build-entries.ts";

export interface LocalCatalogModels {
  readonly localGemma: { readonly available: boolean; listModels(): readonly ModelInfo[] };
  readonly localServer: {
    readonly reachable: boolean;
    /** Under which the server is registered. */
    readonly providerId?: string | undefined;
    readonly modelIds: readonly string[];
    /** Those that it passes on to Ollama's cloud. */
    readonly cloudModelIds?: readonly string[];
  };
}

/** The models on the user's computer, and those that a server there has elsewhere. All of them are on from the start. */
export async function enumerateInternalLocalModels({
  localGemma,
  localServer,
}: LocalCatalogModels): Promise<CatalogModel[]> {
  const { reachable, providerId, modelIds, cloudModelIds = [] } = localServer;
  return [
    ...(localGemma.available ? buildEntries(localGemma.listModels(), gemmaEntry) : []),
    ...(reachable && providerId
      ? buildEntries(modelIds, (id) => serverEntry("internal-local", providerId, id))
      : []),
    ...buildEntries(cloudModelIds, (id) => serverEntry("internal-cloud", OLLAMA_CLOUD, id)),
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

function serverEntry(runtime: CatalogRuntime, providerId: string, id: string): CatalogModel {
  if (!id) throw new Error("local-server model id is empty");
  return liveEntry(runtime, id, {
    displayName: id,
    recommended: true,
    executionTargetId: `${providerId}:${id}`,
  });
}
