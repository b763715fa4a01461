import { existsSync } from "node:fs";
import { dirname } from "node:path";
import { rmdirWithRetry, unlinkWithRetry } from "../../core/platform/delete-with-retry.ts";
import { messageOf } from "../../libs/message-of.ts";
import { wait } from "../../libs/wait.ts";
import type { ConnectionManager } from "../connection/connection-manager.ts";
import type { DatabaseAPI } from "../database-api.ts";
import { DatabaseAPIError } from "../database-errors.ts";
import { vaultDatabaseNames } from "../vault-names.ts";
import { checkVaultAccess } from "./check-vault-access.ts";

// Some systems release a closed file only after a moment.
const PAUSE_BEFORE_DELETION_MS = 100;

/**
 * Deletes a vault's database and the folder that holds it, with the vault's vector databases. Answers whether there
 * was a database. With `force`, a connection that cannot be closed does not stop the deletion.
 */
export async function deleteVaultDatabase(
  api: DatabaseAPI,
  vaultId: string,
  force = false,
): Promise<boolean> {
  await checkVaultAccess(api, vaultId, "delete");
  const { connectionManager } = api.infra;
  const database = vaultDatabaseNames(vaultId).blocks;
  try {
    await closeConnection(connectionManager, database, force);
    const path = connectionManager.locateDatabase(database);
    const existed = existsSync(path);
    await wait(PAUSE_BEFORE_DELETION_MS);
    for (const file of [path, `${path}-shm`, `${path}-wal`]) await unlinkWithRetry(file);
    await rmdirWithRetry(dirname(path));
    return existed;
  } catch (error) {
    throw new DatabaseAPIError(
      `Failed to delete vault database: ${messageOf(error)}`,
      "VAULT_DELETE_ERROR",
      error,
    );
  }
}

async function closeConnection(
  connections: ConnectionManager,
  database: string,
  force: boolean,
): Promise<void> {
  try {
    await connections.closeConnection(database);
  } catch (error) {
    if (force) return;
    throw new Error(`Failed to close vault database connection: ${messageOf(error)}`, { cause: error });
  }
}
