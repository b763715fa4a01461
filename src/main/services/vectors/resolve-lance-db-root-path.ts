import { dirname, join } from "node:path";
import type { ConnectionManager } from "../../database/connection/connection-manager.ts";
import { vaultDatabaseNames } from "../../database/vault-names.ts";

/** The folder of a vault's embedded vector database, which holds nothing else. */
export function resolveLanceDbRootPath(
  connectionManager: Pick<ConnectionManager, "getDatabasePath">,
  vaultId: string,
): string {
  return join(dirname(connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).blocks)), "lancedb");
}
