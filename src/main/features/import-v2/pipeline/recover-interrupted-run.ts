import { readFile, rm, rmdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { parseRecord } from "../../../../../shared/values.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { countBlocks } from "../blocks/count-blocks.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { reconcileDatastoreCommitJournals } from "../packages/commit-journal-reconcile.ts";
import { compactPredecessors } from "../packages/compaction.ts";
import { deleteCompactionMarker, readCompactionMarkers } from "../packages/compaction-marker.ts";
import {
  acquireDatastoreLock,
  LockBusyError,
  releaseLockOfEndedThread,
} from "../packages/datastore-write-lock.ts";
import { eventResourcesFolder, listEventSequences, listFolder } from "../packages/event-folders.ts";
import type { EventPackageMetadata } from "../packages/event-package-metadata.ts";
import { makeDatastoreFolder } from "../packages/make-datastore-folder.ts";
import { findNewestPackage } from "../packages/newest-package.ts";
import { type OwedRun, readOwedPackage } from "../packages/owed-package.ts";
import { removeDrafts } from "../packages/remove-drafts.ts";
import { waitForDatastoreLock } from "../packages/wait-for-datastore-lock.ts";
import { recordPackagedEvent } from "./record-packaged-event.ts";

interface Datastore {
  readonly id: number;
  readonly name: string;
  readonly source: string | null;
}

interface RecoveryContext {
  readonly input: Pick<PipelineContext["input"], "regionScope">;
  readonly executionContext: Pick<PipelineContext["executionContext"], "vaultId" | "vaultPath">;
  readonly logger: Pick<PipelineContext["logger"], "warn">;
}

/**
 * Puts in order what an earlier run has left of a datastore when it was killed or cancelled, before the next one looks
 * at it. An import whose package was already committed gets the record that it lacks.
 */
export async function recoverInterruptedRun(
  context: RecoveryContext,
  vault: WorkerDbClient,
  datastoreGuid: string,
): Promise<void> {
  const sql = "SELECT _id AS id, name, source_uri AS source FROM datastore WHERE guid = ?";
  const datastore = vault.db.get<Datastore>(sql, datastoreGuid);
  if (!datastore) return;
  const { vaultPath } = context.executionContext;
  const datastoreDir = join(vaultPath, "datastores", datastoreGuid);
  const run = readOwedPackage(vault.db, datastore.id)?.run;
  if (run) await releaseLockOfEndedThread(datastoreDir, run.importId);
  await waitForDatastoreLock(() => reconcile(datastoreDir));
  if (!run) return;
  context.logger.warn("An earlier import of the datastore was interrupted", { datastoreGuid, ...run });
  await makeDatastoreFolder(context.executionContext, vault, datastoreGuid);
  await tidyUp(datastoreDir, run);
  await recordInterruptedEvent(context, vault, datastore, datastoreDir, run);
  await discardStagedPackages(join(vaultPath, ".import-staging", datastoreGuid), run);
}

async function reconcile(datastoreDir: string): Promise<void> {
  const outcomes = await reconcileDatastoreCommitJournals(datastoreDir);
  if (outcomes.some(({ outcome }) => outcome === "deferred")) {
    throw new LockBusyError(basename(datastoreDir), null);
  }
}

async function tidyUp(datastoreDir: string, { importId }: OwedRun): Promise<void> {
  const lock = await waitForDatastoreLock(() => acquireDatastoreLock(datastoreDir, { importId }));
  try {
    await finishCompactions(datastoreDir);
    await removeDrafts(datastoreDir);
    for (const sequence of await listEventSequences(datastoreDir)) {
      await removeDrafts(eventResourcesFolder(datastoreDir, sequence));
    }
  } finally {
    await lock.release();
  }
}

/** Nobody takes the files of an interrupted event back any more, so earlier events can do without theirs. */
async function finishCompactions(datastoreDir: string): Promise<void> {
  for (const compactionMarker of await readCompactionMarkers(datastoreDir)) {
    const { complete } = await compactPredecessors({ datastoreDir, compactionMarker });
    if (complete) await deleteCompactionMarker(datastoreDir, compactionMarker.eventSequence);
  }
}

async function recordInterruptedEvent(
  { input, executionContext }: RecoveryContext,
  vault: WorkerDbClient,
  { id: datastoreId, name: datastoreName, source }: Datastore,
  datastoreDir: string,
  run: OwedRun,
): Promise<void> {
  const folder = await findNewestPackage(datastoreDir);
  const metadata = folder === undefined ? undefined : await readMetadata(folder);
  if (!metadata?.statistics || metadata.importId !== run.importId) return;
  const { importId, importType: eventType, sequence: eventSequence, datastoreGuid, statistics } = metadata;
  const blockCount = countBlocks(vault.db, datastoreId, input.regionScope);
  restoreEvent(vault, run, metadata);
  await recordPackagedEvent(
    vault,
    {
      importId,
      refs: { eventId: run.eventId, datastoreId, datastoreGuid, datastoreName, eventSequence, eventType },
      executionContext,
      input: { datasourceName: metadata.datasourceName, source },
    },
    statistics,
    // Whoever cleared the blocks meanwhile has left the vault behind the package.
    { isOlderOwed: blockCount !== statistics.activity.actualBlockCountAfter },
  );
}

/** Events without a record are deleted after a while. This one comes back to its old place in the history. */
function restoreEvent(vault: WorkerDbClient, { eventId }: OwedRun, metadata: EventPackageMetadata): void {
  vault.db.run(
    `INSERT INTO event (_id, guid, type, ctime) SELECT ?, ?, _id, ? FROM event_type WHERE type = ?
     ON CONFLICT DO NOTHING`,
    eventId,
    metadata.importId,
    Date.parse(metadata.startedAt),
    metadata.importType,
  );
}

/** The package of an interrupted rewind stays: it is still to be committed. */
async function discardStagedPackages(stagingDir: string, run: OwedRun): Promise<void> {
  for (const name of await listFolder(stagingDir)) {
    const folder = join(stagingDir, name);
    const { importId = run.importId } = (await readMetadata(folder)) ?? {};
    if (importId === run.importId) await rm(folder, { recursive: true });
  }
  await rmdir(stagingDir).catch(() => {});
}

async function readMetadata(folder: string): Promise<EventPackageMetadata | undefined> {
  const text = await readFile(join(folder, "metadata.json"), "utf8").catch(() => undefined);
  return parseRecord(text) as EventPackageMetadata | undefined;
}
