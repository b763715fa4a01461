import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import { stripVaultPrefix } from "../../../database/vault-names.ts";
import type { VectorInfrastructure } from "../../vectors/vector-infrastructure.ts";

const COLLECTION_TYPES = ["blocks", "resources", "annotations"];

interface VectorServices {
  readonly vectorInfra?: VectorInfrastructure;
  readonly workerPool?: WorkerPoolSubsystem;
}

/** Removes what the embedded vector database holds of a vault, and names the collections that existed. */
export async function dropVaultVectorCollections(
  vaultId: string,
  { vectorInfra, workerPool }: VectorServices,
  logger: NamedLogger,
): Promise<string[]> {
  // The other provider keeps its vectors in a file beside the vault's database, which goes with it.
  if (!vectorInfra || vectorInfra.provider.name === "sqlite-vec") return [];
  vectorInfra.assertAvailable();
  if (!workerPool) {
    const provider = vectorInfra.provider.name;
    logger.warn("Skipping vault vector-collection drop; worker pool unavailable", { vaultId, provider });
    return [];
  }
  const bareId = stripVaultPrefix(vaultId).toLowerCase();
  const dropped = await Promise.all(
    COLLECTION_TYPES.map(async (type) => {
      const name = vectorInfra.collectionManager.resolve(bareId, type);
      return (await vectorInfra.dropCollection(workerPool, bareId, name)) ? [name] : [];
    }),
  );
  return dropped.flat();
}
