import type { MessagePort } from "node:worker_threads";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { CancellationToken } from "../../../features/import-v2/framework/cancellation-token.ts";
import { TempDbManager } from "../../../features/import-v2/framework/temp-db-manager.ts";
import { reconstructBlockState } from "../../../features/import-v2/packages/history/reconstruct-block-state.ts";
import { recoverInterruptedRun } from "../../../features/import-v2/pipeline/recover-interrupted-run.ts";
import { discardAbandonedRewinds } from "./discard-abandoned-rewinds.ts";
import { type RewindReconcileOutcome, reconcileRewindCommitJournals } from "./reconcile-rewinds.ts";
import { type ClearRemovedVectors, RewindEffects } from "./rewind-effects.ts";
import type { RewindOutcome } from "./rewind-outcome.ts";
import { checkRewindTarget, recheckRewindTarget } from "./rewind-target.ts";
import {
  type DatastoreLocation,
  datastoreDirOf,
  type ProbeTask,
  type RewindPortAnswer,
  type RewindTask,
  type VectorClearRequest,
  type WithPort,
} from "./rewind-task.ts";
import { runRewindPipeline } from "./run-rewind-pipeline.ts";

const log = OTelLoggerFactory.getLogger("kestrune.datastore.rewind");

export function probeRewind(task: ProbeTask): Promise<number> {
  return withVault(task, async (vault) => checkRewindTarget(vault, task));
}

export async function rewindForPort({ port, ...task }: RewindTask & WithPort): Promise<RewindOutcome> {
  const cancellationToken = new CancellationToken();
  port.on("message", (answer: RewindPortAnswer) => {
    if (answer === "cancel") cancellationToken.cancel("The application is closing");
  });
  try {
    return await rewindDatastore(task, askToClearVectors(port), cancellationToken);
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
    port.close();
  }
}

/** The main part holds the vault's write gate meanwhile. */
export function rewindDatastore(
  task: RewindTask,
  clearRemovedVectors: ClearRemovedVectors,
  cancellationToken = new CancellationToken(),
): Promise<RewindOutcome> {
  return withVault(task, async (vault) => {
    await settleInterruptedWork(task, vault, clearRemovedVectors);
    const { datastoreGuid, targetSequence, tempDir, regionScope } = task;
    const tipSequence = recheckRewindTarget(vault, task, task.probedTip);
    const datastoreId = findDatastoreId(vault, datastoreGuid);
    const tempDbManager = new TempDbManager({ tempDir });
    const tempDb = await reconstructBlockState({
      ...{ datastoreGuid, datastoreId, targetSequence, tempDbManager },
      ...{ vaultDb: vault.db, datastoreDir: datastoreDirOf(task), signal: toSignal(cancellationToken) },
      ...(regionScope && { regionScope }),
    });
    try {
      return await runRewindPipeline({
        ...{ ...task, tipSequence, datastoreId, tempDb, dbClient: vault },
        ...{ clearRemovedVectors, cancellationToken },
      });
    } finally {
      await tempDbManager.close(tempDb.importId).catch(() => {});
    }
  });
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
  const outcomes = await reconcileRewindCommitJournals(datastoreDir, effects);
  await discardAbandonedRewinds(task, vault.db);
  return outcomes;
}

async function withVault<Result>(
  { vaultDbPath }: DatastoreLocation,
  work: (vault: WorkerDbClient) => Promise<Result>,
): Promise<Result> {
  const vault = new WorkerDbClient({ dbPath: vaultDbPath });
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

function toSignal(cancellationToken: CancellationToken): AbortSignal {
  const controller = new AbortController();
  cancellationToken.onCancel((reason) => controller.abort(new Error(reason)));
  return controller.signal;
}

function askToClearVectors(port: MessagePort): ClearRemovedVectors {
  return (plan, datastoreGuid) =>
    new Promise((resolve) => {
      const listen = (answer: RewindPortAnswer) => {
        if (answer !== "vectors-cleared") return;
        port.off("message", listen);
        resolve();
      };
      port.on("message", listen);
      const request: VectorClearRequest = { plan, datastoreGuid };
      port.postMessage(request);
    });
}
