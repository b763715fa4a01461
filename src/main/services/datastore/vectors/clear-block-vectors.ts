import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { WorkerExecutionContext } from "../../../core/workers/worker-payload.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import type { VectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import {
  type BlockVectorRemoval,
  deleteBlockVectors,
  deleteLanceDbBlockVectors,
} from "./delete-block-vectors.ts";
import { HARD_DELETE_DELAY_MS, SemanticCleanUp } from "./semantic-clean-up.ts";

/** What removing the vectors of single blocks works with. */
export interface VectorClearContext {
  readonly vaultId: string;
  readonly datastoreGuid: string;
  readonly vectorInfra?: VectorInfrastructure | undefined;
  readonly workerPool?: WorkerPoolSubsystem | undefined;
  readonly dbInfra?: Pick<DatabaseInfrastructure, "connectionManager"> | undefined;
  readonly executionContext: WorkerExecutionContext;
  readonly logger: NamedLogger;
  /** False for those who go on only when nothing is left. */
  readonly deferSemanticHardDelete: boolean;
}

const OBSTACLES = {
  workerPoolMissing: "Skipping LanceDB cleanup; worker pool unavailable",
  databaseMissing: "Skipping LanceDB cleanup; db infra unavailable",
  rootPathUnknown: "Skipping LanceDB cleanup; could not resolve root path",
  failed: "LanceDB cleanup worker failed",
};

/** Removes blocks from the vector store. Answers how many vectors went. */
export async function clearBlockVectors(
  context: VectorClearContext,
  blockGuids: readonly string[],
): Promise<number> {
  if (!context.vectorInfra) return 0;
  return deleteBlockVectors(context.vectorInfra, removalOf(context), blockGuids, (collection, chunk) =>
    clearLanceDbBlockVectors(context, collection, chunk),
  );
}

export function clearLanceDbBlockVectors(
  context: VectorClearContext,
  collection: string,
  blockGuids: readonly string[],
): Promise<number> {
  const { workerPool, dbInfra, executionContext } = context;
  const services = { workerPool, dbInfra, getExecutionContext: () => executionContext };
  return deleteLanceDbBlockVectors(services, removalOf(context), collection, blockGuids, OBSTACLES);
}

/** Removes blocks from the vault's semantic database. Answers how many entries no search finds any more. */
export async function clearSemanticBlockVectors(
  context: VectorClearContext,
  blockGuids: readonly string[],
): Promise<number> {
  const { vaultId, datastoreGuid: guid, dbInfra, logger, deferSemanticHardDelete } = context;
  const requested = blockGuids.length;
  if (!dbInfra) {
    logger.warn("[vector-clear] Skipping semantic cleanup; db infra unavailable", { guid, requested });
    return 0;
  }
  const cleanUp = new SemanticCleanUp(dbInfra.connectionManager, vaultId);
  const markedStale = await cleanUp.markStale(blockGuids);
  logger.info("[vector-clear] Marked embeddings as stale", { guid, markedStale, requested });
  const staleGuids = [...blockGuids];
  const hardDelete = () => cleanUp.hardDelete(removalOf(context), staleGuids, "Embedding hard-delete failed");
  if (deferSemanticHardDelete) setTimeout(hardDelete, HARD_DELETE_DELAY_MS).unref();
  else await hardDelete();
  return markedStale;
}

function removalOf({ vaultId, datastoreGuid: guid, logger }: VectorClearContext): BlockVectorRemoval {
  return { vaultId, guid, logger, speaker: "[vector-clear]" };
}
