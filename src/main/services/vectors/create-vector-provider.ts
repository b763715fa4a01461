import type { ConnectionManager } from "../../database/connection/connection-manager.ts";
import { extractVaultId } from "./collection-manager.ts";
import { LanceDBProvider } from "./lancedb/lance-db-provider.ts";
import { resolveLanceDbRootPath } from "./resolve-lance-db-root-path.ts";
import { SqliteVecProvider } from "./sqlite-vec/sqlite-vec-provider.ts";
import type { VectorProviderBase } from "./vector-provider-base.ts";
import type { VectorProviderSelection } from "./vector-provider-selection.ts";

export function createVectorProvider(
  selection: VectorProviderSelection & { readonly connectionManager: ConnectionManager },
): VectorProviderBase {
  const { connectionManager } = selection;
  if (selection.kind === "sqlite-vec") return new SqliteVecProvider(connectionManager);
  if (selection.lancedbRootPath) return new LanceDBProvider({ rootPath: selection.lancedbRootPath });
  return new LanceDBProvider({
    rootPathForCollection(name) {
      const vaultId = extractVaultId(name);
      if (!vaultId) throw new Error(`Cannot resolve LanceDB root for collection '${name}'`);
      return resolveLanceDbRootPath(connectionManager, vaultId);
    },
  });
}
