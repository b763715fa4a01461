import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { chunksOf } from "../../../libs/chunks-of.ts";
import type { VectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import {
  type CollectionTaskObstacle,
  type CollectionTaskServices,
  runCollectionTask,
} from "./run-collection-task.ts";

const VECTOR_DELETE_CHUNK_GUIDS = 500;

export interface BlockVectorRemoval {
  readonly vaultId: string;
  /** The datastore that the blocks belong to. Without one, their vectors go wherever they lie. */
  readonly guid: string | undefined;
  readonly logger: NamedLogger;
  /** How the log names who removes them. */
  readonly speaker: "[DatastoreService]" | "[vector-clear]";
}

/** Removes blocks from the vault's collection, piece by piece. Answers how many vectors went. */
export async function deleteBlockVectors(
  vectorInfra: VectorInfrastructure,
  { vaultId, guid, logger, speaker }: BlockVectorRemoval,
  blockGuids: readonly string[],
  deleteInWorker: (collection: string, chunk: readonly string[]) => Promise<number>,
): Promise<number> {
  vectorInfra.assertAvailable();
  const collection = vectorInfra.collectionManager.resolve(vaultId, "blocks");
  const { provider } = vectorInfra;
  const isLanceDb = provider.name === "lancedb";
  const details = { provider: provider.name, guid, collection, requested: blockGuids.length };
  if (!isLanceDb && !(await provider.getCollection(collection))) {
    logger.debug(`${speaker} Skipping vector cleanup; collection not found`, details);
    return 0;
  }
  let deleted = 0;
  for (const chunk of chunksOf(blockGuids, VECTOR_DELETE_CHUNK_GUIDS)) {
    deleted += await (isLanceDb
      ? deleteInWorker(collection, chunk)
      : provider.deleteByBlockIds(collection, chunk));
  }
  if (!isLanceDb) logger.info(`${speaker} Deleted vector embeddings`, { ...details, deleted });
  return deleted;
}

/** Never fails: vectors that stay are found later by their datastore. */
export async function deleteLanceDbBlockVectors(
  services: CollectionTaskServices,
  { vaultId, guid, logger, speaker }: BlockVectorRemoval,
  collection: string,
  blockGuids: readonly string[],
  obstacles: Readonly<Record<CollectionTaskObstacle, string>>,
): Promise<number> {
  const task = { deleteGuids: blockGuids };
  const outcome = await runCollectionTask(services, vaultId, collection, task, guid);
  const details = { guid, collection, requested: blockGuids.length };
  if ("obstacle" in outcome) {
    logger.warn(`${speaker} ${obstacles[outcome.obstacle]}`, { ...details, ...outcome.details });
    return 0;
  }
  const deleted = outcome.result?.deleted ?? 0;
  logger.info(`${speaker} Deleted vector embeddings`, { provider: "lancedb", ...details, deleted });
  return deleted;
}
