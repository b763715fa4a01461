import { tmpdir } from "node:os";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { TempDbManager } from "../../../features/import-v2/framework/temp-db-manager.ts";
import { backfillVerifyChain } from "../../../features/import-v2/packages/history/backfill-verify-chain.ts";
import { queryDatastoreHistory } from "../../../features/import-v2/packages/history/query-datastore-history.ts";
import { readWorkSignal } from "../maintenance/work-signal.ts";
import { isPrunedMarkerDurable } from "../retention/pruned-marker.ts";
import { revalidatePrunedSpan } from "../retention/revalidate-span.ts";
import type { VerifiedLinks } from "./chain-verification.ts";

/** Names a datastore to a thread. */
export interface VerificationTask {
  readonly vaultDbPath: string;
  readonly datastoreGuid: string;
  readonly datastoreId: number;
  readonly datastoreDir: string;
  /** Ends the work when it says so. */
  readonly signal: SharedArrayBuffer;
}

const PAGE_ROWS = 100;

const logger = OTelLoggerFactory.getLogger("kestrune.services.datastore");

/** Verifies what was not verified since the datastore's newest event. */
export async function verifyDatastoreChain({
  vaultDbPath,
  signal,
  ...datastore
}: VerificationTask): Promise<VerifiedLinks> {
  const { datastoreDir, datastoreGuid } = datastore;
  const { isStopped } = readWorkSignal(signal);
  const throwIfAborted = () => {
    if (isStopped()) throw new Error("The verification was stopped");
  };
  const vault = new WorkerDbClient({ dbPath: vaultDbPath });
  const tempDbManager = new TempDbManager({ tempDir: join(tmpdir(), "kestrune-chain-verify") });
  await vault.connect();
  const vaultDb = vault.db;
  try {
    const { summary } = await backfillVerifyChain(
      { ...datastore, vaultDb, tempDbManager, onlyUnverified: true, signal: { throwIfAborted } },
      {
        logger,
        listChain: (cursor) => queryDatastoreHistory(vaultDb, datastoreGuid, PAGE_ROWS, cursor),
        isPruned: (sequence) => isPrunedMarkerDurable(datastoreDir, sequence),
        revalidatePrunedSpan: (sequence) => revalidatePrunedSpan(datastoreDir, sequence),
      },
    );
    return { linksVerified: summary.verified, linksFailed: summary.failed };
  } finally {
    await tempDbManager.closeAll().catch(() => {});
    await vault.close();
  }
}
