import { DatastoreEventType } from "../../../../../shared/channels/datastore.ts";
import { openUserVault, type UserVault } from "../../../database/vault/open-user-vault.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import type { DatastoreInfo } from "../datastore-records.ts";
import { withWorkSignal } from "../maintenance/work-signal.ts";
import { readAllRewindCommitMarkers } from "../rewind/rewind-journal.ts";
import type { RewindThreads } from "../rewind/rewind-threads.ts";
import { locateForThread, PruneAnnouncer, type PruneServices } from "./prune-services.ts";
import type {
  ExecuteTailPruneRequest,
  ExecuteTailPruneResponse,
  PreviewTailPruneRequest,
  PreviewTailPruneResponse,
} from "./retention-records.ts";
import type { TailPruneRunResult } from "./tail-prune.ts";

export interface TailPrunesServices extends PruneServices {
  readonly rewindThreads: Pick<RewindThreads, "reconcile">;
}

interface TailPruneOptions extends Omit<ExecuteTailPruneRequest, "vaultId"> {
  /** Ends the wait for imports, or the removal of older copies between two of them. A rewind becomes permanent as a whole. */
  readonly signal?: AbortSignal;
}

interface Target {
  readonly vault: UserVault;
  readonly datastore: DatastoreInfo;
}

const NOTHING_TO_PRUNE: PreviewTailPruneResponse = {
  prunable: false,
  refusal: null,
  rewindTipSequence: null,
  targetSequence: null,
  sourceTipSequence: null,
  events: [],
  totalReclaimBytes: 0,
  manifestOnly: false,
  needsManifestOnlyOptIn: false,
  manifestOnlyGatedBytes: 0,
};

const NOTHING_PRUNED: ExecuteTailPruneResponse = {
  success: true,
  refusal: null,
  snapshotPrunedCount: 0,
  dataArchivePrunedCount: 0,
  skippedCount: 0,
  errorCount: 0,
  reclaimedBytes: 0,
};

/**
 * Removes files of imports that a datastore no longer needs: of those that a rewind has undone, which makes it permanent, or
 * older copies of the source.
 */
export class TailPrunes {
  readonly #services: TailPrunesServices;

  constructor(services: TailPrunesServices) {
    this.#services = services;
  }

  /** Only reads, and never fails. */
  async previewTailPrune(request: PreviewTailPruneRequest): Promise<PreviewTailPruneResponse> {
    const { vaultId, datastoreGuid, rewindTipSequence } = request;
    const { logger, worker } = this.#services;
    try {
      const target = await this.#findTarget(vaultId, datastoreGuid);
      if ("refusal" in target) return { ...NOTHING_TO_PRUNE, refusal: target.refusal };
      const location = locateForThread(target.vault, target.datastore);
      return await worker.run("previewTailPrune", {
        ...location,
        manifestOnlyOptIn: false,
        requestedRewindTipSequence: rewindTipSequence,
        rewindDurable: (await readAllRewindCommitMarkers(location.datastoreDir)).length === 0,
      });
    } catch (error) {
      const details = { vaultId, datastoreGuid, error: messageOf(error) };
      logger.warn("[DatastoreSubsystem] Tail-prune preview failed", details);
      return { ...NOTHING_TO_PRUNE, refusal: "preview-error" };
    }
  }

  /** Refuses rather than waits while another prune, a verification or a deletion is at work. */
  async executeTailPrune(vaultId: string, options: TailPruneOptions): Promise<ExecuteTailPruneResponse> {
    const { state } = this.#services;
    const isBusy = state.reconcilerStopped || state.prunePassInFlight || state.verificationPassesInFlight > 0;
    if (isBusy) return refuse("busy");
    state.prunePassInFlight = true;
    try {
      return await state.track(this.#executeTailPruneInner(vaultId, options));
    } finally {
      state.prunePassInFlight = false;
    }
  }

  async #executeTailPruneInner(
    vaultId: string,
    options: TailPruneOptions,
  ): Promise<ExecuteTailPruneResponse> {
    const { deletions, state, storage } = this.#services;
    const target = await this.#findTarget(vaultId, options.datastoreGuid);
    if (state.reconcilerStopped) return refuse("stopped");
    if ("refusal" in target) return refuse(target.refusal);
    if (!storage.isSound(vaultId)) return refuse("no-db");
    const { _id, guid } = target.datastore;
    const hold = deletions.acquireDeleteGuard(vaultId, _id, guid);
    if (!hold.acquired) return refuse("busy");
    try {
      return await this.#pruneAsOnlyWriter(target, options);
    } finally {
      deletions.releaseDeleteGuard(hold.keys);
    }
  }

  async #pruneAsOnlyWriter(target: Target, options: TailPruneOptions): Promise<ExecuteTailPruneResponse> {
    const { id: vaultId } = target.vault;
    const { datastoreGuid, rewindTipSequence, signal } = options;
    const subject = { datastoreGuid, rewindTipSequence };
    const { logger } = this.#services;
    const announcer = new PruneAnnouncer(this.#services, {
      operation: "datastore-tail-prune",
      failure: "[DatastoreSubsystem] Tail-prune Activity publish failed (ignored)",
      vaultId,
    });
    const gate = getVaultCommitGate();
    // Imports can keep it waiting for long.
    try {
      await gate.acquire(vaultId, "manual", signal);
    } catch (error) {
      if (signal?.aborted) return refuse("stopped");
      throw error;
    }
    try {
      if (this.#services.state.reconcilerStopped) return refuse("stopped");
      announcer.publish(DatastoreEventType.TAIL_PRUNE_STARTED, subject);
      const outcome = await this.#prune(target, options);
      if ("refusal" in outcome) {
        announcer.publish(DatastoreEventType.TAIL_PRUNE_FAILED, { ...subject, error: outcome.refusal });
        return refuse(outcome.refusal);
      }
      const figures = summarize(outcome);
      logger.info("[DatastoreSubsystem] Tail-prune complete", { vaultId, ...subject, ...figures });
      announcer.publish(DatastoreEventType.TAIL_PRUNE_COMPLETED, { ...subject, ...figures });
      return { ...NOTHING_PRUNED, ...figures };
    } catch (caught) {
      const error = messageOf(caught);
      const details = { vaultId, datastoreGuid, error };
      logger.error("[DatastoreSubsystem] Tail-prune failed before reclaim", details);
      announcer.publish(DatastoreEventType.TAIL_PRUNE_FAILED, { ...subject, error });
      return { ...NOTHING_PRUNED, success: false };
    } finally {
      gate.release(vaultId);
    }
  }

  async #prune({ vault, datastore }: Target, options: TailPruneOptions) {
    const { state, worker } = this.#services;
    const location = locateForThread(vault, datastore);
    const task = {
      ...location,
      manifestOnlyOptIn: options.manifestOnlyOptIn === true,
      requestedRewindTipSequence: options.rewindTipSequence,
      rewindDurable: await this.#reconcileRewindAndCheckDurable(vault, location),
    };
    const isStopped = () => state.reconcilerStopped || options.signal?.aborted === true;
    return withWorkSignal({ isBusy: () => false, isStopped }, (signal) =>
      worker.run("pruneTail", { ...task, signal }),
    );
  }

  /** Ends an interrupted rewind first. As long as one is left half done, nobody knows what it will have undone. */
  async #reconcileRewindAndCheckDurable(
    { id: vaultId, path: vaultPath, databasePath: vaultDbPath }: UserVault,
    { datastoreDir, datastoreGuid }: { readonly datastoreDir: string; readonly datastoreGuid: string },
  ): Promise<boolean> {
    try {
      await this.#services.rewindThreads.reconcile({ vaultId, vaultPath, vaultDbPath, datastoreGuid });
      return (await readAllRewindCommitMarkers(datastoreDir)).length === 0;
    } catch (error) {
      const details = { vaultId, datastoreGuid, error: messageOf(error) };
      this.#services.logger.warn(
        "[DatastoreSubsystem] Tail-prune rewind reconcile failed (treating as not durable)",
        details,
      );
      return false;
    }
  }

  async #findTarget(vaultId: string, datastoreGuid: string): Promise<Target | { readonly refusal: string }> {
    const { contextService, datastores } = this.#services;
    if (!(await contextService?.getActiveUserContext())) return { refusal: "no-context" };
    const datastore = await datastores.getDatastoreByGuid(vaultId, datastoreGuid);
    if (!datastore) return { refusal: "datastore-not-found" };
    if (datastore.status === "deleting") return { refusal: "datastore-deleting" };
    return { vault: await openUserVault(vaultId, this.#services), datastore };
  }
}

function refuse(refusal: string): ExecuteTailPruneResponse {
  return { ...NOTHING_PRUNED, refusal };
}

function summarize({ events, totalReclaimedBytes }: TailPruneRunResult) {
  return {
    snapshotPrunedCount: events.filter(({ snapshotPruned }) => snapshotPruned).length,
    dataArchivePrunedCount: events.filter(({ dataArchivePruned }) => dataArchivePruned).length,
    skippedCount: events.filter(({ skipped }) => skipped !== undefined).length,
    errorCount: events.filter(({ error }) => error !== undefined).length,
    reclaimedBytes: totalReclaimedBytes,
  };
}
