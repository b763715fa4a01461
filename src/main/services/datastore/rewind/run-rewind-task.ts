/*
 * Runs rewinds, previews and the settling of killed rewinds, each on a vault connection opened for
 * that call and closed after it. Three of the entry points serve a message port, which they close
 * when done. A rewind first settles interrupted work, then checks its target again, rebuilds the
 * earlier state in a temporary database and hands it to the pipeline. A preview rebuilds the state
 * in the same way but only describes the change. Clearing vectors is left to the other end of the
 * port.
 */
import type { MessagePort } from "node:worker_threads";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { WorkerDbClient, type WorkerDbClientConfig } from "../../../database/worker/worker-db-client.ts";
import { CancellationToken } from "../../../features/import-v2/framework/cancellation-token.ts";
import { TempDbManager } from "../../../features/import-v2/framework/temp-db-manager.ts";
import { reconstructBlockState } from "../../../features/import-v2/packages/history/reconstruct-block-state.ts";
import { recoverInterruptedRun } from "../../../features/import-v2/pipeline/recover-interrupted-run.ts";
import type { RewindPreview } from "../review/review-records.ts";
import { describePlannedRewind } from "./describe-planned-rewind.ts";
import { discardAbandonedRewinds } from "./discard-abandoned-rewinds.ts";
import { PortCancellation } from "./port-cancellation.ts";
import { type RewindReconcileOutcome, reconcileRewindCommitJournals } from "./reconcile-rewinds.ts";
import { type ClearRemovedVectors, RewindEffects } from "./rewind-effects.ts";
import type { RewindOutcome } from "./rewind-outcome.ts";
import { checkRewindTarget, recheckRewindTarget } from "./rewind-target.ts";
import {
  type DatastoreLocation,
  datastoreDirOf,
  type PreviewTask,
  type ProbeTask,
  type RewindPortAnswer,
  type RewindTask,
  type VectorClearRequest,
  type WithPort,
  type WritingNotice,
} from "./rewind-task.ts";
import { type ComparedState, runRewindPipeline } from "./run-rewind-pipeline.ts";

const log = OTelLoggerFactory.getLogger("kestrune.datastore.rewind");

export function probeRewind(task: ProbeTask): Promise<number> {
  return withVault(task, async (vault) => checkRewindTarget(vault, task));
}

export async function rewindForPort({ port, ...task }: RewindTask & WithPort): Promise<RewindOutcome> {
  try {
    // Passed down to the database client as onWriting, so the other end of the port learns when
    // writing begins and ends.
    const tellMainPart = (isWriting: boolean) => port.postMessage({ isWriting } satisfies WritingNotice);
    // The await matters: without it the port would be closed at once, while the rewind still needs
    // it to be cancelled and to have vectors cleared.
    return await rewindDatastore(task, askToClearVectors(port), new PortCancellation(port), tellMainPart);
  } finally {
    port.close();
  }
}

export async function previewForPort({ port, ...task }: PreviewTask & WithPort): Promise<RewindPreview> {
  try {
    return await previewRewind(task, new PortCancellation(port));
  } finally {
    port.close();
  }
}

export async function reconcileForPort({
  port,
  ...task
}: DatastoreLocation & WithPort): Promise<RewindReconcileOutcome[]> {
  try {
    return await reconcileRewinds(task, askToClearVectors(port));
  } finally {
    // Also closed after a failure, since a port with a message listener keeps its thread alive.
    port.close();
  }
}

/** The main part holds the vault's write gate meanwhile. */
export function rewindDatastore(
  task: RewindTask,
  clearRemovedVectors: ClearRemovedVectors,
  cancellationToken = new CancellationToken(),
  onWriting?: WorkerDbClientConfig["onWriting"],
): Promise<RewindOutcome> {
  const work = async (vault: WorkerDbClient) => {
    await settleInterruptedWork(task, vault, clearRemovedVectors);
    // Settling may have ended a killed rewind as a new event, so the target is checked only after
    // it. The tip found here, and not the probed one, goes on into the pipeline.
    const tipSequence = recheckRewindTarget(vault, task, task.probedTip);
    return withEarlierState(task, vault, cancellationToken, (state) =>
      runRewindPipeline({ ...task, ...state, tipSequence, clearRemovedVectors }),
    );
  };
  return withVault(task, work, onWriting);
}

/** Tells what a rewind would do. Others may write to the vault meanwhile. */
export function previewRewind(
  task: PreviewTask,
  cancellationToken = new CancellationToken(),
): Promise<RewindPreview> {
  return withVault(task, (vault) => {
    // Called only to throw on a wrong target; the tip it gives is not needed. Killed work is not
    // settled here, because that writes to the vault and needs the write gate.
    checkRewindTarget(vault, task);
    return withEarlierState(task, vault, cancellationToken, describePlannedRewind);
  });
}

async function withEarlierState<Result>(
  task: PreviewTask & Pick<RewindTask, "regionScope">,
  vault: WorkerDbClient,
  cancellationToken: CancellationToken,
  work: (state: ComparedState) => Promise<Result>,
): Promise<Result> {
  const { datastoreGuid, targetSequence, tempDir, regionScope } = task;
  // The folders go by GUID but the rows by number, so an unknown GUID fails here, before a
  // temporary database is made.
  const datastoreId = findDatastoreId(vault, datastoreGuid);
  const tempDbManager = new TempDbManager({ tempDir });
  // The signal passes throwIfAborted on to the cancellation token, so that a rewind can be
  // cancelled while the state is still being rebuilt.
  const tempDb = await reconstructBlockState({
    datastoreGuid,
    datastoreId,
    targetSequence,
    tempDbManager,
    vaultDb: vault.db,
    datastoreDir: datastoreDirOf(task),
    signal: { throwIfAborted: () => cancellationToken.throwIfCancelled() },
    ...(regionScope && { regionScope }),
  });
  try {
    // Has to be awaited, or the temporary database would be closed while the work still reads from
    // it.
    return await work({ ...task, datastoreId, tempDb, dbClient: vault, cancellationToken });
  } finally {
    // A failure to close is dropped, as it would otherwise replace the result or the error of the
    // work itself.
    await tempDbManager.close(tempDb.importId).catch(() => {});
  }
}

/** The caller holds the vault's write gate. */
export function reconcileRewinds(
  task: DatastoreLocation,
  clearRemovedVectors: ClearRemovedVectors,
): Promise<RewindReconcileOutcome[]> {
  return withVault(task, (vault) => settleInterruptedRewinds(task, vault, clearRemovedVectors));
}

/** A rewind begins where everything before it has come to its end. */
async function settleInterruptedWork(
  task: DatastoreLocation,
  vault: WorkerDbClient,
  clearRemovedVectors: ClearRemovedVectors,
): Promise<void> {
  await settleInterruptedRewinds(task, vault, clearRemovedVectors);
  // No import is being run, so the input is empty, and the datastore's location serves as the
  // execution context.
  const context = { input: {}, executionContext: task, logger: log };
  await recoverInterruptedRun(context, vault, task.datastoreGuid);
}

async function settleInterruptedRewinds(
  task: DatastoreLocation,
  vault: WorkerDbClient,
  clearRemovedVectors: ClearRemovedVectors,
): Promise<RewindReconcileOutcome[]> {
  const { vaultPath } = task;
  const datastoreDir = datastoreDirOf(task);
  const effects = new RewindEffects({ vault, vaultPath, datastoreDir, clearRemovedVectors });
  // Journals are worked through before abandoned rewinds are discarded. Only the outcomes of the
  // journals are returned, so an empty list does not mean that nothing was discarded.
  const outcomes = await reconcileRewindCommitJournals(datastoreDir, effects);
  await discardAbandonedRewinds(task, vault.db);
  return outcomes;
}

async function withVault<Result>(
  { vaultDbPath }: DatastoreLocation,
  work: (vault: WorkerDbClient) => Promise<Result>,
  onWriting?: WorkerDbClientConfig["onWriting"],
): Promise<Result> {
  const vault = new WorkerDbClient({ dbPath: vaultDbPath, onWriting });
  // Stands before the try, so close is called only for a connection that was made.
  await vault.connect();
  try {
    return await work(vault);
  } finally {
    await vault.close();
  }
}

function findDatastoreId(vault: WorkerDbClient, guid: string): number {
  const datastore = vault.db.get<{ _id: number }>("SELECT _id FROM datastore WHERE guid = ?", guid);
  if (!datastore) throw new Error(`Datastore not found: ${guid}`);
  return datastore._id;
}

function askToClearVectors(port: MessagePort): ClearRemovedVectors {
  return (plan, datastoreGuid) =>
    new Promise((resolve) => {
      const listen = (answer: RewindPortAnswer) => {
        // The port also serves the cancellation, so other messages are passed over and the wait
        // goes on.
        if (answer !== "vectors-cleared") return;
        // Without this the listener would stay on the port after its request is done, and one more
        // would be added with each further request.
        port.off("message", listen);
        resolve();
      };
      // Listens before it asks, so that the answer cannot be missed.
      port.on("message", listen);
      const request: VectorClearRequest = { plan, datastoreGuid };
      port.postMessage(request);
    });
}
