/*
 * Has a worker take stored texts out of the given vaults, one vault after another. For each vault,
 * both places that may hold texts are checked first, and a worker task is run only if one of them
 * may. An unconfirmed result and a thrown error are each logged, and the loop goes on with the
 * next vault.
 */
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { CollectionManager } from "../../vectors/collection-manager.ts";
import { mayHoldTexts } from "../../vectors/lancedb/stored-texts-note.ts";
import { resolveLanceDbRootPath } from "../../vectors/resolve-lance-db-root-path.ts";
import { mayHoldSemanticTexts } from "../../vectors/semantic/forget-semantic-texts.ts";
import { runLanceDbWorkerTask } from "../query/lance-db-worker-tasks.ts";

export interface StoredTextsParts {
  readonly workerPool: Pick<WorkerPoolSubsystem, "runTask">;
  readonly connectionManager: Pick<ConnectionManager, "getDatabasePath">;
  readonly isStopped: () => boolean;
}

/**
 * Earlier versions have stored the texts of vaults beside their vectors. They are taken out once, without embedding anything
 * again. What was interrupted, or had no room, is made up for at the next start. Never fails.
 */
export async function forgetStoredTexts(vaultIds: readonly string[], parts: StoredTextsParts): Promise<void> {
  const logger = OTelLoggerFactory.getLogger("kestrune.features.stored-texts");
  for (const vaultId of vaultIds) {
    // Asked only between vaults: a task that is already running is awaited to its end before this
    // is looked at again.
    if (parts.isStopped()) return;
    // Caught for each vault by itself, so that one that fails doesn't keep the later ones from
    // their turn.
    try {
      if (await forgetTextsOf(vaultId, parts)) continue;
      logger.info("The texts beside the vectors of a vault stay until the next start", { vaultId });
    } catch (error) {
      logger.warn("The texts beside the vectors of a vault stay", { vaultId, error: messageOf(error) });
    }
  }
}

async function forgetTextsOf(vaultId: string, parts: StoredTextsParts): Promise<boolean> {
  const { connectionManager } = parts;
  const semanticDbPath = connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).semantic);
  // The same resolved name serves for the table's path and for the task, so what is checked is
  // what gets worked on.
  const collection = new CollectionManager().resolve(vaultId, "blocks");
  const tablePath = join(resolveLanceDbRootPath(connectionManager, vaultId), `${collection}.lance`);
  // Both checks have to say no before the vault is skipped.
  if (!mayHoldTexts(tablePath) && !mayHoldSemanticTexts(semanticDbPath)) return true;
  const result = await runLanceDbWorkerTask(parts, vaultId, collection, { forgetTextsIn: semanticDbPath });
  // No result at all counts as not done, just like one without the flag.
  return result?.textsForgotten === true;
}
