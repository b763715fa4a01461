import type { ImportVault } from "../import-vaults.ts";
import { runPackageTask } from "../run-package-task.ts";

/** Afterwards the datastore is as after its last complete import. It may turn out that only the record was missing. */
export function recoverInThread(
  { id: vaultId, path: vaultPath, databasePath }: ImportVault,
  datastoreGuid: string,
): Promise<void> {
  return runPackageTask("recoverDatastore", { vaultId, vaultPath, databasePath, datastoreGuid });
}
