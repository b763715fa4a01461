import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import { catalogKey } from "../../../../../shared/models/catalog-model.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { errorNameOf } from "../error-name-of.ts";
import { curatedSeed, RECOMMENDED_KEYS } from "../recommended-models.ts";
import { buildEntries, liveEntry, mergeByKey } from "./build-entries.ts";

export interface ExternalModels<Item> {
  readonly instanceId: string;
  isReady(): boolean | Promise<boolean>;
  readonly listLive?: (() => Promise<readonly Item[]>) | undefined;
}

export interface CodexModel {
  readonly id: string;
  readonly displayName?: string | undefined;
}

export interface ClaudeModel {
  readonly value: string;
  readonly displayName?: string | undefined;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.model-catalog");

/** The models of a Codex instance: what it lists, or else what it surely has. */
export async function enumerateCodexModels(codex: ExternalModels<CodexModel>): Promise<CatalogModel[]> {
  const { instanceId, listLive } = codex;
  if (!(await isReady(codex, "Codex"))) return [];
  const seed = curatedSeed("external-codex", instanceId);
  if (!listLive) return seed;
  let listed: readonly CodexModel[];
  try {
    listed = await listLive();
  } catch (error) {
    logger.warn("Codex model/list failed; falling back to curated seed", {
      instanceConfigured: true,
      errorName: errorNameOf(error),
    });
    return seed;
  }
  if (listed.length === 0) {
    logger.debug("Codex model/list returned no models; falling back to curated seed");
    return seed;
  }
  const live = buildEntries(listed, ({ id, displayName }) => {
    if (!id) throw new Error("codex live model is missing an id");
    return externalEntry("external-codex", instanceId, id, displayName);
  });
  if (live.length > 0) return live;
  logger.debug("All Codex live items were malformed; falling back to curated seed");
  return seed;
}

/** The models of a Claude instance: what it lists, and what it surely has. */
export async function enumerateClaudeModels(claude: ExternalModels<ClaudeModel>): Promise<CatalogModel[]> {
  const { instanceId, listLive } = claude;
  if (!(await isReady(claude, "Claude"))) return [];
  const seed = curatedSeed("external-claude", instanceId);
  if (!listLive) return seed;
  try {
    const live = buildEntries(await listLive(), ({ value, displayName }) => {
      if (!value) throw new Error("claude live model is missing a value");
      return externalEntry("external-claude", instanceId, value, displayName);
    });
    return mergeByKey(live, seed);
  } catch (error) {
    logger.warn("Claude supportedModels() failed; falling back to curated seed", {
      errorName: errorNameOf(error),
    });
    return seed;
  }
}

async function isReady(models: Pick<ExternalModels<never>, "isReady">, name: string): Promise<boolean> {
  try {
    return await models.isReady();
  } catch (error) {
    logger.debug(`${name} readiness probe failed; treating as not-ready`, { errorName: errorNameOf(error) });
    return false;
  }
}

function externalEntry(
  runtime: "external-codex" | "external-claude",
  instanceId: string,
  id: string,
  displayName: string | undefined,
): CatalogModel {
  return liveEntry(runtime, id, {
    displayName: displayName || id,
    recommended: RECOMMENDED_KEYS.has(catalogKey(runtime, id)),
    executionTargetId: instanceId,
  });
}
