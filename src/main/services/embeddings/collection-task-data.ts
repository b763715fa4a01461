import { stripVaultPrefix } from "../../database/vault-names.ts";
import type { CollectionTask, CollectionTaskData } from "./embed-task.ts";

/**
 * The data of a task that embeds nothing, for one collection of a vault's LanceDB folder. Blocks are those of one datastore:
 * others may have blocks of the same names.
 */
export function createCollectionTaskData(
  rootPath: string,
  vaultId: string,
  collectionName: string,
  task: CollectionTask,
  datastoreGuid?: string,
): CollectionTaskData {
  return {
    records: [],
    // Every task names a model.
    provider: "openai",
    model: "",
    dimensions: 0,
    vectorStore: {
      provider: "lancedb",
      rootPath,
      collectionName,
      vaultId: stripVaultPrefix(vaultId).toLowerCase(),
      ...(datastoreGuid !== undefined && { datastoreId: datastoreGuid }),
    },
    ...task,
  };
}
