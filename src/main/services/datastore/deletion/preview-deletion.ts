import { readInThread } from "../../../database/queries/read-in-thread.ts";
import { isDatabase, listSetAsideDatabases } from "../../../database/set-aside-database.ts";
import { openUserVault, type VaultDoors } from "../../../database/vault/open-user-vault.ts";
import { COUNT_TEXTS_OF_SOURCES } from "../../augmentation/texts/texts-of-source.ts";
import type { PreviewDeletionRequest, PreviewDeletionResponse } from "../datastore-requests.ts";

/** Tells what goes with datastores, and what stays all the same. */
export async function previewDeletion(
  { vaultId, datastoreGuids }: PreviewDeletionRequest,
  doors: VaultDoors,
): Promise<PreviewDeletionResponse> {
  const vault = await openUserVault(vaultId, doors);
  const guids = JSON.stringify(datastoreGuids);
  const [texts] = await readInThread<{ count: number }>(vault.connect(), COUNT_TEXTS_OF_SOURCES, guids);
  return {
    derivedTextCount: texts!.count,
    hasOldDatabase: listSetAsideDatabases(vault.databasePath).some(isDatabase),
  };
}
