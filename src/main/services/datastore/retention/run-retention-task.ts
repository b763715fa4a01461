/*
 * Opens a vault's database read-only inside a thread, gathers what a task needs from history and
 * files, and hands it to the planning or pruning code. The tasks go through withVault, which owns
 * the connection and closes it once the work has settled. Previews and reports stop at the plan,
 * while pruneDatastore and pruneTail go on to change the datastore's files. Tasks are plain data,
 * and a running prune hears about the outside through a shared buffer.
 */
import Database from "better-sqlite3";
import { NO_REWIND } from "../../../../../shared/channels/datastore.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { chooseCopiesToRepair } from "../../../features/import-v2/orchestration/reprocess/choose-copies-to-repair.ts";
import { resolveDatasourceArchivePolicy } from "../../../features/import-v2/pipeline/v2-plugin-registry.ts";
import type { ReclaimReportAnswer } from "../inspection/inspection-records.ts";
import { readWorkSignal } from "../maintenance/work-signal.ts";
import { createDatastorePruneDeps, type PruneRunResult, runDatastorePrune } from "./datastore-prune.ts";
import { type CountingCopies, findCountingCopies, findImporter } from "./find-counting-copies.ts";
import { isSpareCopy } from "./find-spare-copies.ts";
import { assembleOrphanedTailPlanInput } from "./orphaned-tail-plan.ts";
import { buildPruneLinkInputs, type PrunedDatastore } from "./prune-link-inputs.ts";
import { evaluatePrunePlan, type PrunePlan } from "./prune-plan.ts";
import { buildDatastoreReclaimReport } from "./reclaim-report.ts";
import type { PreviewTailPruneResponse } from "./retention-records.ts";
import { createTailPruneDeps, runTailPrune, type TailPruneRunResult } from "./tail-prune.ts";
import { buildTailPrunePlan, previewTailPrunePlan } from "./tail-prune-plan.ts";

// A thread's part in making datastores smaller: it reads their files and their history.

/** Names a datastore to a thread. */
export interface CopiesTask extends Omit<PrunedDatastore, "vaultDb"> {
  /**
   * A path instead of a connection, because an open database cannot be sent to another thread.
   * Each task opens its own.
   */
  readonly vaultDbPath: string;
}

/** Says also how much of it may go. */
export interface RetentionTask extends CopiesTask {
  readonly datasourceName: string;
  readonly manifestOnlyOptIn: boolean;
}

export interface TailPruneTask extends RetentionTask {
  /**
   * Either the event of the rewind to make permanent or NO_REWIND, which leads pruneTail to a
   * different check before each removal.
   */
  readonly requestedRewindTipSequence: number;
  readonly rewindDurable: boolean;
}

export interface RunningTailPruneTask extends TailPruneTask {
  readonly signal?: SharedArrayBuffer;
}

/**
 * When the plan does not allow the prune, the answer has the refusal alone and none of the counts
 * of a run.
 */
export type TailPruneTaskResult = TailPruneRunResult | { readonly refusal: string };

/**
 * How long SQLite waits for a lock held by another connection before it gives up with a busy
 * error: 30 seconds.
 */
const BUSY_TIMEOUT_MS = 30_000;

const logger = OTelLoggerFactory.getLogger("kestrune.datastore.prune");

export const locateCountingCopies = (task: CopiesTask): Promise<CountingCopies | undefined> =>
  withVault(task, findCountingCopies);

export const listUnrepairableFiles = (task: CopiesTask): Promise<readonly string[]> =>
  withVault(task, async (datastore) => {
    const counting = await findCountingCopies(datastore);
    const importer = findImporter(datastore);
    // Without copies that count or an importer that could read them, nothing can be said about
    // single files, so none is listed.
    if (!counting || !importer) return [];
    const { read, unread } = chooseCopiesToRepair(counting, importer);
    // Without any, nothing is repaired, and the repair says why: the vault's drive may only be unplugged.
    return read.length > 0 ? unread : [];
  });

export function previewPrune(task: RetentionTask): Promise<PrunePlan> {
  return withVault(task, async (datastore) =>
    evaluatePrunePlan(await buildPruneLinkInputs(datastore), optionsOf(task)),
  );
}

export function reportReclaim(task: RetentionTask): Promise<ReclaimReportAnswer> {
  return withVault(task, (datastore) =>
    buildDatastoreReclaimReport({ ...datastore, options: optionsOf(task) }),
  );
}

export function pruneDatastore({
  signal,
  ...task
}: RetentionTask & { readonly signal: SharedArrayBuffer }): Promise<PruneRunResult> {
  // The signal is turned into isBusy and isStopped functions here, so the run can ask again at any
  // point and see changes made by the main thread meanwhile.
  return withVault(task, (datastore) =>
    runDatastorePrune(
      createDatastorePruneDeps({ ...datastore, ...readWorkSignal(signal), options: optionsOf(task), logger }),
    ),
  );
}

export function previewTailPrune(task: TailPruneTask): Promise<PreviewTailPruneResponse> {
  return withVault(task, (datastore) =>
    previewTailPrunePlan({ ...task, ...datastore, archivePolicy: archivePolicyOf(task) }),
  );
}

export function pruneTail({ signal, ...task }: RunningTailPruneTask): Promise<TailPruneTaskResult> {
  return withVault(task, async (datastore) => {
    // The plan is built anew rather than taken from a preview, because the history may have
    // changed since the user saw it.
    const { decisions, plan, prunable, refusal } = await buildTailPrunePlan({
      ...task,
      ...datastore,
      archivePolicy: archivePolicyOf(task),
    });
    if (!prunable) return { refusal: refusal ?? "refused" };
    const { datastoreDir, requestedRewindTipSequence, rewindDurable } = task;
    // The plan's own rewind tip is preferred, and the requested one fills in when the plan names
    // none.
    const deps = createTailPruneDeps({
      datastoreDir,
      rewindTipSequence: plan.rewindTipSequence ?? requestedRewindTipSequence,
      decisions,
      logger,
      // Lets the run read the history again after the decisions were made, through the same
      // connection, which is still open at that time.
      reassemblePlanInput: () => assembleOrphanedTailPlanInput({ ...datastore, rewindDurable }),
    });
    if (requestedRewindTipSequence !== NO_REWIND) return runTailPrune(deps);
    // Without a rewind, the question before a removal is whether the copy is still a spare one, so
    // this check replaces the default. The order of the spread matters: revalidate and isStopped
    // must come after deps to win. Without a signal, isStopped stays as deps has it.
    return runTailPrune({
      ...deps,
      revalidate: ({ sequence }) => isSpareCopy(datastore, sequence),
      ...(signal && { isStopped: readWorkSignal(signal).isStopped }),
    });
  });
}

/** Nothing can be changed through the connection. */
export async function withVault<Result>(
  { vaultDbPath, datastoreGuid, datastoreDir }: CopiesTask,
  work: (datastore: PrunedDatastore) => Promise<Result>,
): Promise<Result> {
  // A missing database must not come into being, and none is changed.
  const vault = new Database(vaultDbPath, { readonly: true, fileMustExist: true, timeout: BUSY_TIMEOUT_MS });
  try {
    // The await is essential. Returning the bare promise would run the finally block at once and
    // close the database while the work is still reading from it.
    return await work({ vaultDb: new QueryConnection(vault), datastoreGuid, datastoreDir });
  } finally {
    vault.close();
  }
}

/**
 * The datasource's policy says whether only manifests are archived, and the user's opt-in is
 * passed beside it. They stay two values, since the plan has to tell a missing consent from a case
 * where none is needed.
 */
function optionsOf({ manifestOnlyOptIn, ...task }: RetentionTask) {
  return { manifestOnly: archivePolicyOf(task) === "manifest-only", manifestOnlyOptIn };
}

function archivePolicyOf({ datasourceName }: Pick<RetentionTask, "datasourceName">) {
  return resolveDatasourceArchivePolicy(datasourceName);
}
