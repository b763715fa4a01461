/*
 * Carries out the user's request to preview or prune the snapshots of a vault, datastore by
 * datastore, with the file work done in a worker thread. A prune passes its entry checks, raises a
 * flag shared through the state, announces its start, visits the wanted datastores in turn and
 * announces the end. A datastore that fails is logged and the next one follows. Previews take
 * neither the flag nor the announcements.
 */
import { DatastoreEventType } from "../../../../../shared/channels/datastore.ts";
import { openUserVault, type UserVault } from "../../../database/vault/open-user-vault.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { DatastoreListRow } from "../datastore-records.ts";
import type { ImportDeferral } from "../maintenance/import-deferral.ts";
import { type WorkSignal, withWorkSignal } from "../maintenance/work-signal.ts";
import type { PruneRunResult } from "./datastore-prune.ts";
import { listAllDatastores, locateForThread, PruneAnnouncer, type PruneServices } from "./prune-services.ts";
import type { ExecutePruneRequest, ExecutePruneResponse, PreviewPruneResponse } from "./retention-records.ts";

export interface SnapshotPrunesServices extends PruneServices {
  readonly importDeferral: Pick<ImportDeferral, "isDatastoreMutationInFlight">;
}

type PruneOptions = Omit<ExecutePruneRequest, "vaultId">;

/**
 * Shared by the early returns, so it must not be changed. A pass that collects results needs a
 * perDatastore array of its own.
 */
const NOTHING_PRUNED: ExecutePruneResponse = {
  success: true,
  prunedCount: 0,
  refusedCount: 0,
  reclaimedBytes: 0,
  errorCount: 0,
  skippedCount: 0,
  perDatastore: [],
};

/** Removes the old snapshots of a vault's datastores that can be rebuilt from the later ones, when the user asks for it. */
export class SnapshotPrunes {
  readonly #services: SnapshotPrunesServices;

  constructor(services: SnapshotPrunesServices) {
    this.#services = services;
  }

  /** Tells what could go. Only reads, also while a prune is at work. */
  async buildVaultPrunePreview(vaultId: string): Promise<PreviewPruneResponse> {
    const { logger } = this.#services;
    const preview: PreviewPruneResponse = { datastores: [] };
    await this.#forEachDatastore(vaultId, undefined, async (vault, datastore) => {
      // Caught for each datastore, so an unreadable one is missing from the preview instead of
      // spoiling it for the others.
      try {
        preview.datastores.push(await this.#previewDatastore(vault, datastore));
      } catch (error) {
        const details = { vaultId, datastoreGuid: datastore.guid, error: messageOf(error) };
        logger.warn("[DatastoreSubsystem] Prune preview skipped a datastore (read failed)", details);
      }
    });
    return preview;
  }

  /** Does nothing while another prune is at work. */
  async executeDatastorePrune(
    vaultId: string,
    options: PruneOptions,
    signal?: AbortSignal,
  ): Promise<ExecutePruneResponse> {
    const { state, storage } = this.#services;
    // A function and not a value, because both sources can change while the pass waits. It is
    // asked again between datastores and by the thread through the work signal.
    const isStopped = () => state.reconcilerStopped || signal?.aborted === true;
    if (isStopped() || !storage.isSound(vaultId)) return NOTHING_PRUNED;
    if (state.prunePassInFlight) {
      // Counts what this call would have visited. With two datastores in the vault and no guids
      // given, skippedCount is 2.
      const { length: skippedCount } = await this.#listWanted(vaultId, options.datastoreGuids);
      return { ...NOTHING_PRUNED, skippedCount };
    }
    // There must be no await between the check above and this line. Otherwise two calls could both
    // find the flag down and prune at the same time.
    state.prunePassInFlight = true;
    try {
      return await this.#executeDatastorePruneInner(vaultId, options, isStopped);
    } finally {
      // Lowered also when the pass throws; a flag left up would turn away each later prune.
      state.prunePassInFlight = false;
    }
  }

  /**
   * An arrow function in a field keeps its this when it is handed on as a handler. The prune is
   * started first and its promise given to the state to track.
   */
  readonly handlePruneAction = (
    { vaultId, ...options }: ExecutePruneRequest,
    signal?: AbortSignal,
  ): Promise<ExecutePruneResponse> =>
    this.#services.state.track(this.executeDatastorePrune(vaultId, options, signal));

  async #executeDatastorePruneInner(
    vaultId: string,
    { datastoreGuids, manifestOnlyOptIn = false }: PruneOptions,
    isStopped: () => boolean,
  ): Promise<ExecutePruneResponse> {
    const { contextService, logger } = this.#services;
    // Stopping is checked once more after the await, since the application may have begun to end
    // in the meantime. Up to here nothing has been announced, so leaving needs no closing event.
    if (!(await contextService?.getActiveUserContext()) || isStopped()) return NOTHING_PRUNED;
    const announcer = new PruneAnnouncer(this.#services, {
      operation: "datastore-prune",
      failure: "[DatastoreSubsystem] Prune Activity publish failed (ignored)",
      vaultId,
    });
    // Stays undefined when no guids were given, and spreading undefined adds no field, so the
    // start event then has no filter.
    const filter = datastoreGuids && { datastoreGuids: [...datastoreGuids] };
    announcer.publish(DatastoreEventType.PRUNE_STARTED, { ...filter });
    // The fresh array is needed because the spread copies just the reference, and pushing would
    // fill the list inside NOTHING_PRUNED for later calls.
    const result: ExecutePruneResponse = { ...NOTHING_PRUNED, perDatastore: [] };
    try {
      await this.#forEachDatastore(vaultId, datastoreGuids, async (vault, datastore) => {
        // Ends this visit only. The loop still goes on, but each remaining visit returns here at
        // once.
        if (isStopped()) return;
        const { guid } = datastore;
        try {
          const run = await this.#pruneDatastore(vault, datastore, manifestOnlyOptIn, isStopped);
          const prunedCount = run.prunedSequences.length;
          result.prunedCount += prunedCount;
          result.refusedCount += run.refusedAtExecution.length;
          result.reclaimedBytes += run.reclaimedBytes;
          result.errorCount += run.errorCount;
          // Adds one per datastore, not per snapshot. A run that removed some snapshots and then
          // met other work counts both in prunedCount and here.
          if (run.skippedBusy) result.skippedCount += 1;
          result.perDatastore.push({ guid, prunedCount, reclaimedBytes: run.reclaimedBytes });
        } catch (error) {
          result.errorCount += 1;
          const details = { vaultId, datastoreGuid: guid, error: messageOf(error) };
          logger.warn("[DatastoreSubsystem] Prune skipped a datastore (failed)", details);
        }
      });
    } catch (caught) {
      // Failures of single datastores are caught above, so what arrives here is, for instance, a
      // failed listing or a vault that cannot be opened. The counts gathered so far are still
      // returned.
      const error = messageOf(caught);
      logger.error("[DatastoreSubsystem] Prune pass failed before completion", { vaultId, error });
      announcer.publish(DatastoreEventType.PRUNE_FAILED, { error });
      return { ...result, success: false };
    }
    // The event carries the totals and the number of datastores instead of the list. Those that
    // failed have no entry, so datastoresProcessed leaves them out.
    const { success: _, perDatastore, ...counts } = result;
    const summary = { datastoresProcessed: perDatastore.length, ...counts };
    logger.info("[DatastoreSubsystem] Prune pass complete", { vaultId, ...summary });
    announcer.publish(DatastoreEventType.PRUNE_COMPLETED, summary);
    return result;
  }

  async #previewDatastore(
    vault: UserVault,
    datastore: DatastoreListRow,
  ): Promise<PreviewPruneResponse["datastores"][number]> {
    // The preview assumes no opt-in, so it shows what goes without the user's further consent.
    const task = { ...locateForThread(vault, datastore), manifestOnlyOptIn: false };
    const { candidates, refusals, totalReclaimBytes } = await this.#services.worker.run("previewPrune", task);
    return {
      guid: datastore.guid,
      name: datastore.name,
      candidateCount: candidates.length,
      refusalCount: refusals.length,
      totalReclaimBytes,
      candidates: [...candidates],
      refusals: [...refusals],
    };
  }

  #pruneDatastore(
    vault: UserVault,
    datastore: DatastoreListRow,
    manifestOnlyOptIn: boolean,
    isStopped: () => boolean,
  ): Promise<PruneRunResult> {
    const { deletions, importDeferral, state, worker } = this.#services;
    // These conditions live on the main thread, where the worker cannot call them. withWorkSignal
    // gives the thread a shared buffer in their place, and a deletion, a verification or an import
    // in this vault each makes the prune count as busy.
    const conditions: WorkSignal = {
      isBusy: () =>
        deletions.isDeleting ||
        state.verificationPassesInFlight > 0 ||
        importDeferral.isDatastoreMutationInFlight(vault.id),
      isStopped,
    };
    return withWorkSignal(conditions, (signal) =>
      worker.run("pruneDatastore", { ...locateForThread(vault, datastore), manifestOnlyOptIn, signal }),
    );
  }

  async #forEachDatastore(
    vaultId: string,
    guids: readonly string[] | undefined,
    visit: (vault: UserVault, datastore: DatastoreListRow) => Promise<void>,
  ): Promise<void> {
    const wanted = await this.#listWanted(vaultId, guids);
    // With nothing wanted, the vault is not even opened.
    if (wanted.length === 0) return;
    const vault = await openUserVault(vaultId, this.#services);
    // One at a time on purpose: the visits add to a shared result, and the stop check of each
    // visit comes after the one before has ended.
    for (const datastore of wanted) await visit(vault, datastore);
  }

  async #listWanted(vaultId: string, guids: readonly string[] | undefined): Promise<DatastoreListRow[]> {
    if (!(await this.#services.contextService?.getActiveUserContext())) return [];
    const datastores = await listAllDatastores(this.#services.datastores, vaultId);
    // An empty list is truthy and so selects nothing, while undefined selects all. Guids that
    // match no datastore are dropped without an error.
    return guids ? datastores.filter(({ guid }) => guids.includes(guid)) : datastores;
  }
}
