import { closeSync, openSync } from "node:fs";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import type { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { dispatchUtility } from "../../../database/worker/dispatch-utility.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AugmentationSubsystem } from "../../augmentation/augmentation-subsystem.ts";
import { DEFAULT_COLLECTION_KEY } from "../query/backfill-lance-db-from-semantic-db.ts";
import type { ArchivedEmbeddings, ArchiveParams } from "./archive-embeddings.ts";
import { clearSwitchMarker, writeSwitchMarker } from "./embedding-switch-marker.ts";

export interface EmbeddingSwitchRequest {
  readonly vaultId: string;
  readonly fromModelKey: string;
  readonly toModelKey: string;
  readonly collectionKey?: string;
  readonly semanticDbPath: string;
  readonly settingsStorage: Pick<SettingsStorage, "getUserSettings" | "updateUserSettings">;
  /** Whose settings say that the vault is on its way. */
  readonly userId: string;
  readonly workerPool: Pick<WorkerPoolSubsystem, "runTask">;
  readonly augmentationLock?: Pick<AugmentationSubsystem, "acquireSwitchLock" | "releaseSwitchLock">;
  readonly connectionManager?: Pick<ConnectionManager, "refreshConnection">;
  /** Where the vectors lie in a store of their own, which keeps to one model too. */
  readonly dropVectorCollection?: () => Promise<unknown>;
}

export interface EmbeddingSwitchResult {
  readonly archivedCount: number;
  readonly deletedVectorCount: number;
  readonly durationMs: number;
}

const SYSTEM = { actorId: "system" };
const logger = OTelLoggerFactory.getLogger("kestrune.features.embedding-switch");

/**
 * Gives a vault to another embedding model. Vectors of two models can't be compared, so the old ones go. When it is cut
 * off, a marker in the user's settings stays, and the same call once more finishes it.
 */
export async function switchVaultEmbeddingProvider(
  request: EmbeddingSwitchRequest,
): Promise<EmbeddingSwitchResult> {
  const { vaultId, fromModelKey, toModelKey, settingsStorage, userId, augmentationLock } = request;
  const startedAt = Date.now();
  if (fromModelKey === toModelKey) {
    throw new Error(
      `switchVaultEmbeddingProvider: fromModelKey and toModelKey are identical ('${toModelKey}') — nothing to do`,
    );
  }
  const marker = { vaultId, fromModelKey, toModelKey, startedAt };
  await writeSwitchMarker(settingsStorage, userId, marker);
  logger.info("embedding-switch marker persisted", { event: "switch-started", ...marker });
  await augmentationLock?.acquireSwitchLock(vaultId);
  try {
    const { historyId, archivedCount, deletedVectorCount } = await archive(request, startedAt);
    await request.dropVectorCollection?.();
    refresh(request);
    await recordCompletion(request, historyId);
    await clearSwitchMarker(settingsStorage, userId, vaultId);
    const result = { archivedCount, deletedVectorCount, durationMs: Date.now() - startedAt };
    const event = "switch-completed";
    logger.info("embedding-switch completed", { event, vaultId, fromModelKey, toModelKey, ...result });
    return result;
  } finally {
    augmentationLock?.releaseSwitchLock(vaultId);
  }
}

/** In a thread: a vault can have millions of vectors. */
async function archive(
  {
    vaultId,
    fromModelKey,
    toModelKey,
    collectionKey = DEFAULT_COLLECTION_KEY,
    semanticDbPath,
    workerPool,
  }: EmbeddingSwitchRequest,
  startedAt: number,
): Promise<ArchivedEmbeddings> {
  const params: ArchiveParams = { vaultId, fromModelKey, toModelKey, collectionKey, startedAt };
  try {
    // A vault whose vectors lie elsewhere has none yet.
    closeSync(openSync(semanticDbPath, "a"));
    return (await dispatchUtility(workerPool, semanticDbPath, SYSTEM, "archiveEmbeddings", { ...params }))!;
  } catch (error) {
    const details = { vaultId, fromModelKey, toModelKey, error: messageOf(error) };
    logger.error("embedding-switch transaction failed", { event: "switch-failed", ...details });
    throw error;
  }
}

function refresh({ vaultId, connectionManager }: EmbeddingSwitchRequest): void {
  if (connectionManager?.refreshConnection(vaultDatabaseNames(vaultId).semantic) !== false) return;
  logger.warn("embedding-switch ConnectionManager refresh failed", { event: "switch-refresh-warn", vaultId });
}

async function recordCompletion(
  { semanticDbPath, workerPool }: EmbeddingSwitchRequest,
  historyId: number,
): Promise<void> {
  try {
    await dispatchUtility(workerPool, semanticDbPath, SYSTEM, "completeSwitchHistory", { historyId });
  } catch (error) {
    logger.warn("Failed to mark vault_switch_history row completed", {
      event: "switch-history-finalize-warn",
      historyId,
      error: messageOf(error),
    });
  }
}
