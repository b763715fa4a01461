import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { PackageWorker } from "../../../../services/datastore/packages/package-worker.ts";
import type { ImportVault } from "../import-vaults.ts";

/** Afterwards the datastore is as after its last complete import. It may turn out that only the record was missing. */
export async function recoverInThread(
  { id: vaultId, path: vaultPath, databasePath }: ImportVault,
  datastoreGuid: string,
  logger: NamedLogger,
): Promise<void> {
  const worker = new PackageWorker(logger);
  try {
    await worker.run("recoverDatastore", { vaultId, vaultPath, databasePath, datastoreGuid });
  } finally {
    await worker.shutdown();
  }
}
