import { assembleBlockTree, toBlockTreeRow } from "./assemble-block-tree.ts";
import type { BlockTree } from "./block-tree.ts";
import type { FidelityVaultQueries } from "./fidelity-vault-queries.ts";

export function buildFidelityBlockTree(vault: FidelityVaultQueries, datastoreGuid: string): BlockTree {
  const datastoreId = vault.resolveDatastoreId(datastoreGuid);
  if (datastoreId === undefined) throw new Error(`Datastore not found: ${datastoreGuid}`);
  return assembleBlockTree(Array.from(vault.queryBlocksByDatastoreId(datastoreId), toBlockTreeRow));
}
