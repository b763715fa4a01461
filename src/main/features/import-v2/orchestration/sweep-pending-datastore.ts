import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { VaultWorker } from "../../../database/worker/vault-worker.ts";

/** Deleted within some 10 ms, for which whoever else writes to the vault's database has to wait. */
const BATCH_BLOCKS = 200;
const CHECKPOINT_EVERY_BATCHES = 100;

/**
 * Removes what a first import has left in the vault that came to no end. The datastore itself stays. The caller holds
 * the vault's commit gate, so that no import works on the datastore meanwhile.
 */
export async function sweepPendingDatastore(
  vaultId: string,
  datastoreId: number,
  shouldAbort: () => boolean = () => false,
): Promise<void> {
  const worker = new VaultWorker({
    contextService: findService(ServiceTokens.ContextInfra)?.contextService,
    dbInfra: findService(ServiceTokens.DatabaseInfra),
  });
  const workerPool = worker.resolveWorkerPool();
  if (!workerPool) throw new Error("No worker can remove the blocks of the datastore");
  const run = await worker.open(workerPool, vaultId);
  const batch = { datastoreId, batchSize: BATCH_BLOCKS };
  for (let batches = 1; ; batches += 1) {
    if (shouldAbort()) throw new Error("The application quits before all blocks are removed");
    const result = await run("deleteDatastoreBlockBatch", batch);
    if (!result?.blocksDeleted) break;
    if (batches % CHECKPOINT_EVERY_BATCHES === 0) await run("walCheckpoint");
  }
  await run("deleteDatastoreGraphFinish", { datastoreId });
}
