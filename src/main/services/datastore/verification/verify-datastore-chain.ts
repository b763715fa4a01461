/*
 * Verifies the chain of one datastore with a database connection and a temporary folder of its
 * own. It gathers the former events, hands them with the paged history to `backfillVerifyChain`,
 * and turns the summary into two counts. The caller can end the work through shared memory.
 * Whatever the result, the temporary databases, their folder and the connection are given up in
 * that order.
 */
import { randomUUID } from "node:crypto";
import { rmdir } from "node:fs/promises";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { ImportFolders } from "../../../features/import-v2/framework/import-folders.ts";
import { TempDbManager } from "../../../features/import-v2/framework/temp-db-manager.ts";
import { chooseTemporaryFolder } from "../../../features/import-v2/orchestration/choose-temporary-folder.ts";
import { backfillVerifyChain } from "../../../features/import-v2/packages/history/backfill-verify-chain.ts";
import { listFormerEvents } from "../../../features/import-v2/packages/history/former-events.ts";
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
  // Has the form of an `AbortSignal`'s method, but reads the shared flag at each call. The error
  // it throws ends the whole verification, and `ChainVerification` doesn't count it as a failed
  // link, because its own stop check is true by then.
  const throwIfAborted = () => {
    if (isStopped()) throw new Error("The verification was stopped");
  };
  const vault = new WorkerDbClient({ dbPath: vaultDbPath });
  const temporaryFolder = chooseTemporaryFolder();
  await new ImportFolders(temporaryFolder).removeLeftovers([]);
  // Named like those of imports, so that one whose process was killed is found.
  const tempDir = join(temporaryFolder, `import-${randomUUID()}.${process.pid}`);
  const tempDbManager = new TempDbManager({ tempDir });
  await vault.connect();
  const vaultDb = vault.db;
  try {
    const former = await listFormerEvents({ ...datastore, vaultDb });
    const formerEvents = former.map(({ eventSequence }) => eventSequence);
    const { summary } = await backfillVerifyChain(
      {
        ...datastore,
        vaultDb,
        tempDbManager,
        formerEvents,
        onlyUnverified: true,
        signal: { throwIfAborted },
      },
      {
        logger,
        // The former events are added to the last page, so they come once and after the rest. With
        // 250 events in the history and none added since, the pages have 100, 100 and 50 rows, and
        // the third gets the former ones.
        listChain: (cursor) => {
          const page = queryDatastoreHistory(vaultDb, datastoreGuid, PAGE_ROWS, cursor);
          return page.hasMore ? page : { ...page, rows: [...page.rows, ...former] };
        },
        isPruned: (sequence) => isPrunedMarkerDurable(datastoreDir, sequence),
        revalidatePrunedSpan: (sequence) => revalidatePrunedSpan(datastoreDir, sequence),
      },
    );
    return { linksVerified: summary.verified, linksFailed: summary.failed };
  } finally {
    // The databases are closed first, because `rmdir` removes nothing but an empty folder. Errors
    // of both steps are swallowed, so they neither hide the result or the first error nor keep the
    // vault's connection from being closed.
    await tempDbManager.closeAll().catch(() => {});
    await rmdir(tempDir).catch(() => {});
    await vault.close();
  }
}
