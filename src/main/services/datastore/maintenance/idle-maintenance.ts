/*
 * Runs the maintenance passes on the active vault: reconciling storage, compacting vectors,
 * verifying chains, and shrinking the SQLite database gently or by a rebuild. Each public pass
 * goes through one entry check, which returns a ready-made empty result if the application is
 * ending, no vault is active or the database is unsound. Otherwise the pass is tracked in the
 * shared state, so that a shutdown can wait for it. That state also holds the flags by which
 * passes keep out of each other's way. The passes gather conditions and callbacks, leave the work
 * to others and shape the outcome into a report.
 */
import { DatastoreEventType } from "../../../../../shared/channels/datastore.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AugmentationSubsystem } from "../../augmentation/augmentation-subsystem.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import type { DatastoreDeletions } from "../deletion/datastore-deletions.ts";
import type { DeletionChannels } from "../deletion/deletion-announcer.ts";
import type { CompactionTallies } from "../vectors/compaction-tallies.ts";
import type { DatastoreVectors } from "../vectors/datastore-vectors.ts";
import type { ImportDeferral } from "./import-deferral.ts";
import type { MaintenanceHandlers } from "./maintenance-actions.ts";
import {
  type CompactVectorsOutput,
  type MaintenanceInput,
  NOTHING_COMPACTED,
  NOTHING_OPTIMIZED,
  NOTHING_RECLAIMED,
  NOTHING_RECONCILED,
  NOTHING_VERIFIED,
  type OptimizeStorageOutput,
  type ReclaimSqliteOutput,
  type ReconcileStorageOutput,
  type VerifyDatastoreChainsOutput,
} from "./maintenance-records.ts";
import type { MaintenanceState } from "./maintenance-state.ts";
import { MAINTENANCE_TASK_IDS } from "./maintenance-tasks.ts";
import type { ReconcilerAccess } from "./reconciler-access.ts";
import type { StaleDeleteOperation } from "./select-orphans.ts";
import { StorageReconciler } from "./storage-reconciler.ts";
import type { VaultStorage } from "./vault-storage.ts";
import { VectorCompaction } from "./vector-compaction.ts";
import type { WorkSignal } from "./work-signal.ts";

/** How many free pages of a vault's database one pass gives back: with pages of 4 KB, up to 200 MB. */
const RECLAIMED_PAGES = 50_000;

export interface IdleMaintenanceParts {
  readonly logger: NamedLogger;
  /**
   * Shared with the prunes and with the shutdown, which sets reconcilerStopped and then waits for
   * the tracked passes. It has to be the same object for all of them.
   */
  readonly state: MaintenanceState;
  readonly publish: DeletionChannels["publish"];
  /**
   * Only the flag is needed. It is read from the object each time, because a deletion may begin in
   * the middle of a pass.
   */
  readonly deletions: Pick<DatastoreDeletions, "isDeleting">;
  readonly importDeferral: ImportDeferral;
  readonly access: ReconcilerAccess;
  readonly vectors: DatastoreVectors;
  readonly tallies: CompactionTallies;
  readonly storage: VaultStorage;
  /** Says whether anything could be proven. */
  verifyChains(vaultId: string, conditions: WorkSignal): Promise<VerifyDatastoreChainsOutput>;
}

/** Keeps the storage of the active vault in order. A pass that would be in the way of others does nothing. */
export class IdleMaintenance implements MaintenanceHandlers {
  readonly #parts: IdleMaintenanceParts;

  constructor(parts: IdleMaintenanceParts) {
    this.#parts = parts;
  }

  /**
   * An arrow function in a field, like the other passes, so that it can be handed on as a bare
   * handler without losing its instance.
   */
  readonly reconcileStorage = (input: MaintenanceInput, signal?: AbortSignal) =>
    this.#inActiveVault("Storage reconcile", NOTHING_RECONCILED, (vaultId) =>
      this.#executeStorageReconcilePass(vaultId, input, signal),
    );

  readonly compactVectors = (input: MaintenanceInput, signal?: AbortSignal) =>
    this.#inActiveVault("Vector compaction", NOTHING_COMPACTED, (vaultId) =>
      this.#executeVectorCompactionPass(vaultId, input, signal),
    );

  readonly verifyDatastoreChains = (input: MaintenanceInput, signal?: AbortSignal) =>
    this.#inActiveVault("Chain verification", NOTHING_VERIFIED, async (vaultId) => {
      const { deletions, importDeferral, state, verifyChains } = this.#parts;
      this.#announce("Chain verification", vaultId, input);
      // A count rather than a flag: nothing here keeps a second verification from starting, and
      // the first to end must not make the other look finished.
      state.verificationPassesInFlight += 1;
      try {
        return await verifyChains(vaultId, {
          // Asked again whenever the verification calls it, so a deletion, prune or import that
          // begins later is noticed too.
          isBusy: () =>
            deletions.isDeleting ||
            state.prunePassInFlight ||
            importDeferral.isDatastoreMutationInFlight(vaultId),
          isStopped: () => this.#isStopped(signal),
        });
      } finally {
        state.verificationPassesInFlight -= 1;
      }
    });

  /**
   * Takes no signal: once begun, this pass is cut short only by the end of the application.
   */
  readonly reclaimSqliteSpace = (input: MaintenanceInput) =>
    this.#inActiveVault("SQLite reclaim", NOTHING_RECLAIMED, async (vaultId) => {
      const { deletions, state } = this.#parts;
      // Nothing is awaited between this check and the setting of the flag in #compactingSqlite.
      // Two calls therefore can't both find the database free; an await in between would break
      // that.
      const isBusy =
        deletions.isDeleting ||
        state.sqliteCompactionInFlight ||
        this.#isDeferred(MAINTENANCE_TASK_IDS.sqliteReclaim, vaultId);
      if (isBusy) return { ...NOTHING_RECLAIMED, skippedBusy: true };
      return this.#compactingSqlite(() => this.#executeSqliteReclaimPass(vaultId, input));
    });

  readonly optimizeStorage = (input: MaintenanceInput, signal?: AbortSignal) =>
    this.#inActiveVault<OptimizeStorageOutput>("Optimize storage", NOTHING_OPTIMIZED, async (vaultId) => {
      const { deletions, logger, state } = this.#parts;
      // The first obstacle that applies gives the text for the log, and false means that the way
      // is free. Imports aren't asked about here, since the rebuild takes its turn at the commit
      // gate instead.
      const obstacle =
        (deletions.isDeleting && "delete sweep in flight") ||
        (state.sqliteCompactionInFlight && "compaction in flight");
      if (!obstacle) {
        return this.#compactingSqlite(() => this.#executeOptimizeStoragePass(vaultId, input, signal));
      }
      logger.info(`[DatastoreSubsystem] Optimize storage deferred; ${obstacle}`, { vaultId });
      return { ...NOTHING_OPTIMIZED, reason: "busy" };
    });

  /**
   * Returns nothingDone itself, not a copy, when the pass can't start. The same object serves
   * later calls, so it must not be changed.
   */
  async #inActiveVault<Output>(
    name: string,
    nothingDone: Output,
    pass: (vaultId: string) => Promise<Output>,
  ): Promise<Output> {
    const { logger, state, storage } = this.#parts;
    if (state.reconcilerStopped) return nothingDone;
    // If no vault subsystem is bound, this gives undefined and counts as having no active vault.
    const vaultId = await findService(ServiceTokens.VaultSubsystem)?.resolveActiveVaultId();
    if (!vaultId) {
      logger.debug(`[DatastoreSubsystem] ${name} skipped; no active vault`);
      return nothingDone;
    }
    // Checked again, because the application may have begun to end during the lookup.
    if (state.reconcilerStopped) return nothingDone;
    if (!storage.isSound(vaultId)) {
      logger.warn(`[DatastoreSubsystem] ${name} skipped; the vault's database is missing or damaged`);
      return nothingDone;
    }
    // Nothing is awaited since the last check, so a pass is either turned away or handed to the
    // state before a shutdown can begin to wait.
    return state.track(pass(vaultId));
  }

  async #executeStorageReconcilePass(
    vaultId: string,
    input: MaintenanceInput,
    signal?: AbortSignal,
  ): Promise<ReconcileStorageOutput> {
    const { access, deletions, logger, vectors } = this.#parts;
    // Asked once for the whole pass, while deletions are looked at anew with each isBusy call
    // below.
    const isDeferred = this.#isDeferred(MAINTENANCE_TASK_IDS.storageReconciler, vaultId);
    this.#announce("Storage reconcile", vaultId, input);
    const { jobErrors, ...report } = await new StorageReconciler({
      now: Date.now,
      logger,
      isBusy: () => deletions.isDeleting || isDeferred,
      isStopped: () => this.#isStopped(signal),
      scanCappedDeletes: () => access.scanCappedInterruptedDeletes(vaultId),
      surfaceCappedDeletes: (capped) => access.surfaceCappedDeletes(vaultId, capped),
      readLiveGuids: () => access.readLiveDatastoreGuids(vaultId),
      listDatastoreDirs: () => access.listDatastoreDirEntries(vaultId),
      withoutOnlyCopies: (names) => access.withoutOnlyCopies(vaultId, names),
      deleteDatastoreDir: (name) => access.deleteOrphanDatastoreDir(vaultId, name),
      listDeleteOperations: () => access.listDeleteOperations(vaultId),
      closeStaleDeleteOp: (operation) => this.#closeStaleDeleteOp(operation),
      reapStrayAugmentationJobs: async (liveGuids) => {
        const augmentation = findService(ServiceTokens.AugmentationSubsystem) as
          | AugmentationSubsystem
          | undefined;
        // Without the augmentation service there are no jobs to remove, which counts as 0.
        return (await augmentation?.reapJobsForMissingDatastores(vaultId, liveGuids)) ?? 0;
      },
      listVectorDatastoreIds: () => vectors.enumerateVectorDatastoreIds(vaultId),
      onlyFormerDatastores: (guids) => access.onlyFormerDatastores(vaultId, guids),
      deleteVectorsForDatastore: (guid) => vectors.deleteDatastoreVectorsByPredicate(vaultId, guid),
    }).run();
    // The report tells only how many jobs failed, not the errors themselves.
    return { success: true, reconciled: true, ...report, jobErrorCount: jobErrors.length };
  }

  /** A crash has cut the deletion off between its last step and the record of its end. */
  #closeStaleDeleteOp({ correlation, datastoreName, ...datastore }: StaleDeleteOperation): void {
    const { logger, publish } = this.#parts;
    const payload = {
      ...datastore,
      ...(datastoreName !== null && { datastoreName }),
      triggeredBy: "reconciler",
      timestamp: Date.now(),
    };
    // Uses the correlation of the interrupted deletion, so that the event belongs to that
    // operation and not to this pass.
    const options = { correlationId: correlation, executionId: correlation };
    publish(DatastoreEventType.DELETE_COMPLETED, payload, options);
    logger.info("[DatastoreSubsystem] Closed stale datastore.delete operation", {
      correlation,
      datastoreGuid: datastore.datastoreGuid,
    });
  }

  async #executeVectorCompactionPass(
    vaultId: string,
    input: MaintenanceInput,
    signal?: AbortSignal,
  ): Promise<CompactVectorsOutput> {
    const { deletions, logger, tallies, vectors } = this.#parts;
    this.#announce("Vector compaction", vaultId, input);
    const isDeferred = this.#isDeferred(MAINTENANCE_TASK_IDS.vectorCompaction, vaultId);
    const { error, skippedStopped, stats, ...outcome } = await new VectorCompaction({
      logger,
      isBusy: () => deletions.isDeleting || isDeferred,
      isStopped: () => this.#isStopped(signal),
      getTally: () => tallies.getVectorCompactionTally(vaultId),
      // Takes off just what was counted before the compaction. If 5000 were owed and 7 more are
      // deleted meanwhile, 7 stay owed.
      subtractTally: (snapshot) => tallies.subtractVectorCompactionTally(vaultId, snapshot),
      optimize: () => vectors.optimizeVectorCollection(vaultId, { cleanupOlderThanMs: Date.now() }),
    }).run();
    // The empty result supplies the defaults, and later entries override them. With stats of 3
    // fragments, 2 old versions and 1000 bytes removed, those numbers are reported; without stats,
    // the defaults stand.
    return {
      ...NOTHING_COMPACTED,
      ...outcome,
      compacted: outcome.ran,
      skippedShutdown: skippedStopped,
      ...(stats && {
        oldVersionsRemoved: stats.oldVersionsRemoved,
        bytesRemoved: stats.bytesRemoved,
        fragmentsRemoved: stats.fragmentsRemoved,
      }),
      errorCount: error === undefined ? 0 : 1,
    };
  }

  async #executeSqliteReclaimPass(vaultId: string, input: MaintenanceInput): Promise<ReclaimSqliteOutput> {
    const { logger, state, storage } = this.#parts;
    this.#announce("SQLite reclaim", vaultId, input);
    try {
      await storage.runDatabaseOptimization(vaultId);
      // The vacuum is a step of its own, so an ending application needs to wait only for the first
      // one.
      if (state.reconcilerStopped) return { ...NOTHING_RECLAIMED, skippedShutdown: true };
      const reclaimed = await storage.incrementalVacuumVault(vaultId, RECLAIMED_PAGES);
      // That the pass ran and that the vacuum reclaimed something are told apart: ran is true here
      // whatever the storage answers.
      return { ...NOTHING_RECLAIMED, ran: true, reclaimed };
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      logger.warn("[DatastoreSubsystem] SQLite reclaim pass failed", details);
      // A failure of either step is counted, not thrown, so whoever asked gets a report in any
      // case.
      return { ...NOTHING_RECLAIMED, errorCount: 1 };
    }
  }

  async #executeOptimizeStoragePass(
    vaultId: string,
    input: MaintenanceInput,
    signal?: AbortSignal,
  ): Promise<OptimizeStorageOutput> {
    const { logger } = this.#parts;
    this.#announce("Optimize storage", vaultId, input);
    try {
      return await this.#optimizeInTurn(vaultId, signal);
    } catch (error) {
      // Whoever asked has given up, for instance while waiting for the gate. That is no failure,
      // so it is neither logged nor reported as an error.
      if (signal?.aborted) return NOTHING_OPTIMIZED;
      const details = { vaultId, error: messageOf(error) };
      logger.error("[DatastoreSubsystem] Optimize storage pass failed", details);
      return { ...NOTHING_OPTIMIZED, reason: "error" };
    }
  }

  /** An import would wait for the database in vain, as a large one takes minutes. */
  async #optimizeInTurn(vaultId: string, signal?: AbortSignal): Promise<OptimizeStorageOutput> {
    const gate = getVaultCommitGate();
    // Stays outside the try block: if the wait is aborted, the gate isn't ours, and releasing it
    // would take it from its holder.
    await gate.acquire(vaultId, "manual", signal);
    try {
      // The wait may have been long, so look once more whether the rebuild is still wanted before
      // starting what can take minutes.
      if (this.#isStopped(signal)) return NOTHING_OPTIMIZED;
      return { success: true, ...(await this.#parts.storage.optimizeVaultStorage(vaultId)) };
    } finally {
      gate.release(vaultId);
    }
  }

  /**
   * Callers must have found the flag unset. As it is a plain boolean, the first of two overlapping
   * passes to end would clear it for both.
   */
  async #compactingSqlite<Output>(pass: () => Promise<Output>): Promise<Output> {
    const { state } = this.#parts;
    state.sqliteCompactionInFlight = true;
    try {
      // The await matters: without it, the flag would be cleared as soon as the pass had started.
      return await pass();
    } finally {
      state.sqliteCompactionInFlight = false;
    }
  }

  #isDeferred(taskId: string, vaultId: string): boolean {
    return this.#parts.importDeferral.shouldDeferMaintenanceForImport(taskId, vaultId);
  }

  /** Also when whoever asked for the pass doesn't wait for it any more. */
  #isStopped(signal?: AbortSignal): boolean {
    return this.#parts.state.reconcilerStopped || signal?.aborted === true;
  }

  #announce(name: string, vaultId: string, { _triggeredBy: triggeredBy }: MaintenanceInput): void {
    this.#parts.logger.info(`[DatastoreSubsystem] ${name} pass starting`, { vaultId, triggeredBy });
  }
}
