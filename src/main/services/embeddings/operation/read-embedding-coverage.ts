import type { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import type { FlagCache } from "../../settings/flag-cache.ts";
import type { EmbeddedSourceState, EmbeddingCoverage } from "../embedding-channel-config.ts";
import { EmbeddingModelChoice, isCloudModel } from "./embedding-model-choice.ts";
import { embeddingTrouble } from "./embedding-trouble.ts";
import { LeftOutDatastores } from "./left-out-datastores.ts";
import { type ReportedCoverage, readDatastoreCoverage } from "./read-datastore-coverage.ts";
import { resolveLocalEmbeddingModelPath } from "./resolve-local-embedding-model-path.ts";
import { VaultVectors, type VaultVectorsParts } from "./vault-vectors.ts";

export interface EmbeddingCoverageParts extends VaultVectorsParts {
  readonly settingsStorage: SettingsStorage;
  readonly flags: FlagCache;
}

/** How much of each source of a vault is embedded, and why the rest isn't. */
export async function readEmbeddingCoverage(
  vaultId: string,
  parts: EmbeddingCoverageParts,
): Promise<EmbeddingCoverage> {
  const { settingsStorage, flags, workerPool, connectionManager } = parts;
  const getSettingsStorage = () => settingsStorage;
  const getUserId = () => flags.getCurrentUserId();
  const model = await new EmbeddingModelChoice({ getSettingsStorage, flags, workerPool }).find();
  const base = {
    localModelPath: (await resolveLocalEmbeddingModelPath(settingsStorage, getUserId())) ?? null,
    trouble: embeddingTrouble.latest ?? null,
  };
  if (!model) return { ...base, model: null, sources: [] };
  const vault = connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks);
  // Anew each time, since it remembers the vault's model.
  const vectorsSince = await new VaultVectors(parts).findVectorsSince(vaultId);
  const datastores = await readDatastoreCoverage(vault, { modelKey: model.modelKey, vectorsSince });
  const leftOut = await new LeftOutDatastores({ getSettingsStorage, getUserId }).list();
  return {
    ...base,
    model: { provider: model.provider, name: model.model },
    sources: datastores.map((datastore) => ({
      datastoreGuid: datastore.datastoreGuid,
      state: nameState(datastore, leftOut, isCloudModel(model)),
    })),
  };
}

function nameState(
  { datastoreGuid, isOpenToAi, isWaiting, isOwed, hasFailed }: ReportedCoverage,
  leftOut: ReadonlySet<string>,
  isCloud: boolean,
): EmbeddedSourceState {
  if (leftOut.has(datastoreGuid)) return "left-out";
  if (isCloud && !isOpenToAi) return "kept-from-ai";
  if (isWaiting) return "in-progress";
  if (hasFailed) return "failed";
  return isOwed ? "to-do" : "embedded";
}
