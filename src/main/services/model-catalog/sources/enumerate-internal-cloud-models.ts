import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import { catalogKey } from "../../../../../shared/models/catalog-model.ts";
import type { ModelInfo } from "../../../../../shared/models/model-info.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { errorNameOf } from "../error-name-of.ts";
import { RECOMMENDED_KEYS } from "../recommended-models.ts";
import { buildEntries, capabilitiesOf, liveEntry, mergeByKey } from "./build-entries.ts";
import { normalizeLiveModelId } from "./cloud-model-endpoints.ts";
import type { ListedModel } from "./cloud-model-lister.ts";

export interface CloudCatalogProvider {
  readonly providerId: string;
  hasCredential(): boolean | Promise<boolean>;
  /** Those that we know by ourselves. */
  listModels(): readonly ModelInfo[];
  /** Those that the provider has at this moment. */
  readonly listLive?: (() => Promise<readonly ListedModel[]>) | undefined;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.model-catalog");

/** The models of one provider on the internet: none without a key, the known ones when it can't be asked. */
export async function enumerateInternalCloudModels(provider: CloudCatalogProvider): Promise<CatalogModel[]> {
  const { providerId } = provider;
  if (!(await hasCredential(provider))) return [];
  const known = buildEntries(provider.listModels(), (model) => knownEntry(providerId, model));
  const listed = await listLive(provider);
  if (listed.length === 0) return known;

  const knownById = new Map(known.map((entry) => [entry.providerModelId, entry]));
  const live = buildEntries(listed, (item) => listedEntry(providerId, item, knownById));
  if (live.length === 0) {
    logger.debug("All internal-cloud live items were malformed; using static MODEL_INFO", { providerId });
  }
  // The known ones first: they come in a meaningful order.
  return mergeByKey(known, live);
}

async function hasCredential(provider: CloudCatalogProvider): Promise<boolean> {
  try {
    return await provider.hasCredential();
  } catch (error) {
    logger.debug("Cloud provider credential check failed; treating as unavailable", {
      providerId: provider.providerId,
      errorName: errorNameOf(error),
    });
    return false;
  }
}

async function listLive({ providerId, listLive }: CloudCatalogProvider): Promise<readonly ListedModel[]> {
  if (!listLive) return [];
  try {
    const models = await listLive();
    if (models.length === 0) {
      logger.debug("Internal-cloud live model list was empty; using static MODEL_INFO", { providerId });
    }
    return models;
  } catch (error) {
    logger.warn("Internal-cloud live model list failed; using static MODEL_INFO", {
      providerId,
      errorName: errorNameOf(error),
    });
    return [];
  }
}

function knownEntry(providerId: string, model: ModelInfo): CatalogModel {
  const { id, displayName, lifecycle } = model;
  if (!id) throw new Error("internal-cloud model is missing an id");
  return liveEntry("internal-cloud", id, {
    displayName,
    capabilities: capabilitiesOf(model),
    recommended: isRecommended(id),
    ...(lifecycle && { lifecycle }),
    executionTargetId: `${providerId}:${id}`,
  });
}

function listedEntry(
  providerId: string,
  { id, displayName }: ListedModel,
  known: ReadonlyMap<string, CatalogModel>,
): CatalogModel {
  if (!id) throw new Error("internal-cloud live model is missing an id");
  const plainId = normalizeLiveModelId(id);
  return (
    known.get(id) ??
    known.get(plainId) ??
    liveEntry("internal-cloud", plainId, {
      displayName: displayName || plainId,
      recommended: isRecommended(plainId),
      lifecycle: "legacy",
      executionTargetId: `${providerId}:${plainId}`,
    })
  );
}

function isRecommended(id: string): boolean {
  return RECOMMENDED_KEYS.has(catalogKey("internal-cloud", id));
}
