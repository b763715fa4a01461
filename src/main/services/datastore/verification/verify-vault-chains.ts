/*
 * Connects a `ChainVerification` to the application: the list of datastores comes from their
 * service, and the chain of each is verified in a worker. The vault is opened once, before the
 * pass, and its paths go with every task. The outcome of the pass is returned under the names that
 * the callers of the maintenance know.
 */
import { join } from "node:path";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import type { DatastoreService } from "../datastore-service.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import { NOTHING_VERIFIED, type VerifyDatastoreChainsOutput } from "../maintenance/maintenance-records.ts";
import { type WorkSignal, withWorkSignal } from "../maintenance/work-signal.ts";
import type { PackageWorker } from "../packages/package-worker.ts";
import { listAllDatastores } from "../retention/prune-services.ts";
import { ChainVerification } from "./chain-verification.ts";

interface VaultChainsServices extends Pick<DatastoreServices, "contextService" | "dbInfra"> {
  readonly logger: NamedLogger;
  readonly datastores: Pick<DatastoreService, "listDatastores">;
  readonly worker: PackageWorker;
}

/** Has a thread prove that the earlier states of a vault's datastores can be rebuilt from the later ones. */
export async function verifyVaultChains(
  { contextService, dbInfra, datastores, logger, worker }: VaultChainsServices,
  vaultId: string,
  conditions: WorkSignal,
): Promise<VerifyDatastoreChainsOutput> {
  // Without a signed-in user there is nothing to open, so this ends before the vault is touched.
  if (!(await contextService?.getActiveUserContext())) return NOTHING_VERIFIED;
  const vault = await openUserVault(vaultId, { contextService, dbInfra });
  const verification = new ChainVerification({
    logger,
    ...conditions,
    listDatastores: async () =>
      (await listAllDatastores(datastores, vaultId)).map(({ _id: id, guid }) => ({ guid, id })),
    // Functions can't be sent to a thread, but a shared buffer can. `withWorkSignal` provides one
    // for the time of this task.
    verifyChain: ({ guid, id }) =>
      withWorkSignal(conditions, (signal) =>
        worker.run("verifyDatastoreChain", {
          vaultDbPath: vault.databasePath,
          datastoreGuid: guid,
          datastoreId: id,
          signal,
          datastoreDir: join(vault.path, "datastores", guid),
        }),
      ),
  });
  // `success` says that the pass came to its end, also when it was skipped or links failed. Those
  // are told by the other fields.
  const { skippedStopped: skippedShutdown, ...outcome } = await verification.run();
  return { success: true, ...outcome, skippedShutdown };
}
