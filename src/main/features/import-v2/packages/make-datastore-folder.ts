import { join } from "node:path";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { makeFolderWithin } from "../../../filesystem/guards/make-folder-within.ts";
import { requireVaultFolder } from "../../../filesystem/guards/require-vault-folder.ts";
import type { WorkerExecutionContext } from "../../../filesystem/worker/worker-execution-context.ts";

/**
 * Makes the folder of a datastore's packages where it is missing. An import can take hours, in which the vault's folder may
 * have been locked: in an empty one in its place, nothing may be written.
 */
export async function makeDatastoreFolder(
  { vaultId: id, vaultPath: path }: Pick<WorkerExecutionContext, "vaultId" | "vaultPath">,
  vault: WorkerDbClient,
  datastoreGuid: string,
): Promise<void> {
  await requireVaultFolder({ id, path, databasePath: vault.raw.name });
  await makeFolderWithin(path, join(path, "datastores", datastoreGuid));
}
