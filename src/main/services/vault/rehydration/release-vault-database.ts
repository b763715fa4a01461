/*
 * Lets go of what is tied to a vault's present database, in two independent steps. One closes the
 * connections to the database so that another file can take its place; the other drops the vector
 * collections and deletes the vector database's files. Closing passes its errors on, whereas a
 * failure while removing vectors is only logged.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { unlinkWithRetry } from "../../../core/platform/delete-with-retry.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import { VaultConnectionManager } from "../../../database/connection/vault-connection-manager.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import { forgetDamage } from "../../../database/vault/known-damage.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { VectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import { dropVaultVectorCollections } from "../deletion/drop-vault-vector-collections.ts";

interface VectorServices {
  readonly vectorInfra: VectorInfrastructure | undefined;
  readonly workerPool: WorkerPoolSubsystem | undefined;
}

/** Closes a vault's database for its successor. */
export async function closeVaultDatabase(databasePath: string, vaultId: string): Promise<void> {
  // What is known of damage is kept by path, and the successor will lie under the same one.
  forgetDamage(databasePath);
  const { connectionManager } = createSystemDatabaseAPI().infra;
  // Connections are held by two managers, one by database name and one by path, so both are told
  // to close.
  await connectionManager.closeConnection(vaultDatabaseNames(vaultId).blocks);
  VaultConnectionManager.getInstance().closeConnection(databasePath);
}

/** Removes the vectors that belong to the rows of a vault's database. */
export async function removeVaultVectors(
  vaultId: string,
  { vectorInfra, workerPool }: VectorServices,
  logger: NamedLogger,
): Promise<void> {
  const { connectionManager } = createSystemDatabaseAPI().infra;
  const { vectors } = vaultDatabaseNames(vaultId);
  try {
    // An absent service is left out altogether instead of being passed as undefined.
    const services = { ...(vectorInfra && { vectorInfra }), ...(workerPool && { workerPool }) };
    await dropVaultVectorCollections(vaultId, services, logger);
    // The collections are dropped first, then the connection is closed, and only then are the
    // files deleted, as an open file can't be deleted on Windows.
    await connectionManager.closeConnection(vectors);
    const vectorsPath = connectionManager.getDatabasePath(vectors);
    for (const ending of ["", "-wal", "-shm"]) await unlinkWithRetry(vectorsPath + ending);
  } catch (error) {
    logger.warn("Old vectors of the vault stay until they are made anew", {
      vaultId,
      error: messageOf(error),
    });
  }
}
