import { dirname, join } from "node:path";
import type { ConnectionManager } from "../../database/connection/connection-manager.ts";
import { vaultDatabaseNames } from "../../database/vault-names.ts";
import { resolveVectorProviderSelection } from "./vector-provider-selection.ts";

/** The folder of a vault's embedded vector database, which holds nothing else. All vaults may share a chosen one. */
export function resolveLanceDbRootPath(
  connectionManager: Pick<ConnectionManager, "getDatabasePath">,
  vaultId: string,
): string {
  const selection = resolveVectorProviderSelection();
  if (selection.kind === "lancedb" && selection.lancedbRootPath) return selection.lancedbRootPath;
  return join(dirname(connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).semantic)), "lancedb");
}
