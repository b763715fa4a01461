/*
 * Answers requests to rewind a datastore or to preview that, and keeps each one registered with
 * its own abort controller while it runs. A rewind passes the status check, takes the guard it
 * shares with deletions, pauses schedules if asked to, looks for conflicting operations and then
 * goes to the coordinator. A preview goes to the coordinator directly, without the guard. Once a
 * rewind has completed, it is announced and the derived data is brought up to date; trouble in
 * that last step is logged and leaves the answer as it is.
 */
import {
  DATASTORE_OPERATION_IN_PROGRESS_ERROR_CODE,
  DatastoreEventType,
} from "../../../../../shared/channels/datastore.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { combineSignals } from "../../action-registry/combine-signals.ts";
import type { DatastoreInfo } from "../datastore-records.ts";
import type { DatastoreService } from "../datastore-service.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import type { DatastoreDeletions } from "../deletion/datastore-deletions.ts";
import type { DeletionChannels } from "../deletion/deletion-announcer.ts";
import { findDeleteOperationConflict } from "../deletion/find-operation-conflict.ts";
import type { RewindAnswer, RewindRequest, RewindWish } from "../inspection/rewind-records.ts";
import type { PreviewRewindRequest, RewindPreview } from "../review/review-records.ts";
import type { RewindCoordinator } from "./rewind-coordinator.ts";
import type { CompletedRewind, RewindOutcome } from "./rewind-outcome.ts";
import type { ScheduleChanges, SchedulePauses } from "./schedule-pauses.ts";

export interface DatastoreRewindsServices extends DatastoreServices {
  readonly publish: DeletionChannels["publish"];
  readonly datastores: Pick<DatastoreService, "getDatastoreByGuid">;
  /**
   * The same guard that deletions take, which is what keeps a rewind and a deletion of one
   * datastore apart.
   */
  readonly guard: Pick<DatastoreDeletions, "acquireDeleteGuard" | "releaseDeleteGuard">;
  readonly coordinator: RewindCoordinator;
  readonly pauses: SchedulePauses;
}

/**
 * What cancel() matches on. The flag keeps a cancelled preview from ending a rewind of the same
 * datastore, and the reverse.
 */
interface Wish {
  readonly datastoreGuid: string;
  readonly isPreview: boolean;
}

interface OpenWish extends Wish {
  readonly vaultId: string;
}

/** Answers the wishes to take a datastore back to an earlier state. Nothing else may work on it meanwhile. */
export class DatastoreRewinds {
  readonly #services: DatastoreRewindsServices;
  /** What somebody waits for. */
  readonly #wishes = new Map<AbortController, OpenWish>();

  constructor(services: DatastoreRewindsServices) {
    this.#services = services;
  }

  /** Never fails. */
  handleDatastoreRewind(request: RewindWish): Promise<RewindAnswer> {
    const { vaultId, datastoreGuid } = request;
    const wish = { vaultId, datastoreGuid, isPreview: false };
    return this.#fulfil(wish, (signal) => this.#rewindAlone(request, signal));
  }

  /** The names of the datastores that go back, or wait for their turn to. */
  listUnfinishedNames(): readonly Promise<string | undefined>[] {
    // Aborted wishes stay in the map until their work settles, so they are filtered out here. The
    // lookups start at once but are handed out as promises; a name is undefined if its datastore
    // can't be found.
    return [...this.#wishes]
      .filter(([{ signal }, { isPreview }]) => !isPreview && !signal.aborted)
      .map(async ([, wish]) => (await this.#findDatastore(wish))?.name);
  }

  previewRewind(
    { vaultId, datastoreGuid, targetSequence }: PreviewRewindRequest,
    abortSignal?: AbortSignal,
  ): Promise<RewindPreview> {
    // Unlike a rewind, a preview passes its errors on to the caller. It ends on either of two
    // signals: the one cancel() aborts, or the one the caller may have given.
    return this.#fulfil({ vaultId, datastoreGuid, isPreview: true }, async (signal) => {
      const vault = await openUserVault(vaultId, this.#services);
      const target = { datastoreGuid, targetSequence };
      return this.#services.coordinator.preview(vault, target, combineSignals(signal, abortSignal));
    });
  }

  /** What is no longer wished for ends, at whatever stage it is, unless its changes are committed. */
  cancel({ datastoreGuid, isPreview }: Wish): void {
    // Several wishes can be open for one datastore, so the loop doesn't stop at the first match.
    // It only aborts; #fulfil removes the entry when the work has ended.
    for (const [controller, wish] of this.#wishes) {
      if (wish.datastoreGuid === datastoreGuid && wish.isPreview === isPreview) controller.abort();
    }
  }

  async #fulfil<Result>(wish: OpenWish, work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const controller = new AbortController();
    // Registered before the first await, so a wish can be listed and cancelled as soon as the call
    // returns its promise. With the controller as key, two equal wishes remain separate entries.
    this.#wishes.set(controller, wish);
    try {
      return await work(controller.signal);
    } finally {
      this.#wishes.delete(controller);
    }
  }

  /**
   * Holds the guard around everything that follows the status check. The schedule lists are split
   * off here, so runRewind gets the bare request.
   */
  async #rewindAlone(
    { tasksToPause, tasksToContinue, ...request }: RewindWish,
    signal: AbortSignal,
  ): Promise<RewindAnswer> {
    const { vaultId, datastoreGuid } = request;
    const { guard, dbInfra, logger } = this.#services;
    const datastore = await this.#findDatastore(request);
    if (datastore?.status === "deleting") {
      return refuse(datastore, "it is being deleted. Wait for the deletion to finish, then try again.");
    }
    // A lookup that finds nothing doesn't stop the rewind. The guard and the conflict search then
    // work with -1 and the guid.
    const datastoreId = datastore?._id ?? -1;
    const hold = guard.acquireDeleteGuard(vaultId, datastoreId, datastoreGuid);
    if (!hold.acquired) {
      const other = "another delete or rewind operation is already in progress";
      return refuse(datastore, `${other}. Wait for it to finish, then try again.`);
    }
    // Kept as a function so that the conflict search runs after the schedules are paused, and sees
    // what they may have started before that.
    const rewind = () => {
      const target = { vaultId, datastoreId, datastoreGuid };
      const { conflict } = findDeleteOperationConflict(target, dbInfra, logger);
      if (!conflict) return this.runRewind(request, signal);
      const other = `a ${conflict.operationType} operation (${conflict.correlation}) is still running`;
      return refuse(datastore, `${other}. Wait for it to finish, then try again.`);
    };
    try {
      // Missing and empty lists both mean that there is nothing to pause. The await matters:
      // without it the finally block would release the guard while the rewind still runs, and the
      // catch block would miss its errors.
      if (!tasksToPause?.length && !tasksToContinue?.length) return await rewind();
      return await this.#pauseSchedules(request, { tasksToPause, tasksToContinue }, signal, rewind);
    } catch (error) {
      // Reached when pausing, opening the vault or the conflict search fails; runRewind turns its
      // own errors into answers.
      return this.#fail(request, error);
    } finally {
      guard.releaseDeleteGuard(hold.keys);
    }
  }

  async #pauseSchedules(
    { vaultId, datastoreGuid }: RewindRequest,
    changes: ScheduleChanges,
    signal: AbortSignal,
    rewind: () => RewindAnswer | Promise<RewindAnswer>,
  ): Promise<RewindAnswer> {
    const { pauses } = this.#services;
    const vault = await openUserVault(vaultId, this.#services);
    try {
      // Inside the try block, so that a failure halfway through pausing is also followed by end().
      await pauses.begin(vault, datastoreGuid, changes, signal);
      const answer = await rewind();
      // Called here for the list of continued tasks, and again in the finally block for the paths
      // that throw. After a normal run it is therefore called twice and has to bear that.
      const continuedTasks = await pauses.end(vault, datastoreGuid);
      return answer.status === "completed" ? { ...answer, continuedTasks: [...continuedTasks] } : answer;
    } finally {
      await pauses.end(vault, datastoreGuid);
    }
  }

  /** Never fails. */
  async runRewind(request: RewindRequest, signal?: AbortSignal): Promise<RewindAnswer> {
    try {
      const outcome = await this.rewindDatastore(request, signal);
      // The need for consent is an answer, not an error: the outcome goes back as it is, marked as
      // no success, and nothing is logged.
      if (outcome.status === "confirmation-required") return { ...outcome, success: false };
      const { newEventSequence, targetSequence, sourceTipSequence } = outcome;
      const { stats, cascadeDeletedBlocks, resourcesCarriedForward } = outcome;
      return {
        status: "completed",
        success: true,
        newEventSequence,
        targetSequence,
        sourceTipSequence,
        blocksDeleted: stats.deleted,
        cascadeDeletedBlocks,
        resourcesCarriedForward,
      };
    } catch (error) {
      return this.#fail(request, error);
    }
  }

  #fail({ vaultId, datastoreGuid, targetSequence }: RewindRequest, error: unknown): RewindAnswer {
    this.#services.logger.error("[DatastoreSubsystem] handleDatastoreRewind failed", {
      vaultId,
      datastoreGuid,
      targetSequence,
      error: messageOf(error),
    });
    return { status: "error", success: false, error: messageOf(error), errorCode: codeOf(error) };
  }

  async rewindDatastore(request: RewindRequest, signal?: AbortSignal): Promise<RewindOutcome> {
    const { vaultId, datastoreGuid, targetSequence, confirm: confirmation } = request;
    const { logger, coordinator } = this.#services;
    const vault = await openUserVault(vaultId, this.#services);
    // Looked up only for its name; the rewind goes on without one.
    const datastore = await this.#findDatastore(request);
    logger.info("[DatastoreService] Rewinding datastore", { vaultId, datastoreGuid, targetSequence });
    const rewind = { datastoreGuid, datastoreName: datastore?.name, targetSequence, confirmation };
    const outcome = await coordinator.rewind(vault, rewind, signal);
    // Any other outcome has nothing to announce and nothing to derive again.
    if (outcome.status !== "completed") return outcome;
    this.#announce(vault.id, datastoreGuid, outcome);
    // The rewind is already complete and announced, so a failure here is only logged and the
    // outcome still returned.
    await this.triggerRewindReaugmentation(vault.id, datastoreGuid, outcome).catch((error) => {
      logger.warn("[DatastoreService] Rewind re-augmentation trigger failed (owed-ledger backstop)", {
        vaultId,
        datastoreGuid,
        error: messageOf(error),
      });
    });
    return outcome;
  }

  /** Has vectors and relations follow the blocks. Nobody waits for their end. */
  async triggerRewindReaugmentation(
    vaultId: string,
    datastoreGuid: string,
    { derivedStateClearPlan: plan, stats, newEventSequence }: CompletedRewind,
  ): Promise<void> {
    // Without an import id in the plan there is nothing to derive again.
    if (!plan?.reaugmentImportId) return;
    const { logger } = this.#services;
    const augmentation = findService(ServiceTokens.AugmentationSubsystem);
    if (!augmentation) {
      logger.info(
        "[DatastoreService] AugmentationSubsystem unbound; rewind re-augmentation deferred to owed-ledger reconcile",
        { vaultId, datastoreGuid },
      );
      return;
    }
    // What earlier imports still have derived is of blocks that may be gone.
    await augmentation
      .cancelJobsForDatastore(vaultId, datastoreGuid, { excludeSourceType: "reprocess" })
      .catch((error) => {
        // Failing to cancel the older jobs doesn't keep the new one from starting.
        const details = { vaultId, datastoreGuid, error: messageOf(error) };
        logger.warn("[DatastoreService] cancelJobsForDatastore before re-augment failed", details);
      });
    // The guid serves as both id and name here, not the numeric row id. Blocks brought back count
    // as added: 4 resurrected, 2 modified and 3 removed are passed on as 4, 2 and 3.
    await augmentation.reaugmentRewind({
      importId: plan.reaugmentImportId,
      vaultId,
      datastoreId: datastoreGuid,
      datastoreName: datastoreGuid,
      datasourceName: "rewind",
      isUpdate: true,
      durationMs: 0,
      // Without changes nothing would be derived.
      statistics: {
        blocksAdded: stats.resurrected,
        blocksModified: stats.modified,
        blocksDeleted: plan.removedBlockCount,
      },
      timestamp: Date.now(),
      correlation: { triggeredBy: "user" },
      tempDbPath: plan.reaugmentTempDbPath,
      eventSequence: newEventSequence,
      reaugment: { rewindEventSequence: newEventSequence },
    });
  }

  /**
   * A failed lookup looks like a missing datastore to the callers, so they need no error handling
   * of their own.
   */
  async #findDatastore({
    vaultId,
    datastoreGuid,
  }: Pick<RewindRequest, "vaultId" | "datastoreGuid">): Promise<DatastoreInfo | null> {
    const { datastores, logger } = this.#services;
    return datastores.getDatastoreByGuid(vaultId, datastoreGuid).catch((error) => {
      const details = { vaultId, datastoreGuid, error: messageOf(error) };
      logger.warn("[DatastoreSubsystem] Rewind datastore lookup failed", details);
      return null;
    });
  }

  #announce(
    vaultId: string,
    datastoreGuid: string,
    { newEventSequence, targetSequence }: CompletedRewind,
  ): void {
    const rewind = { vaultId, datastoreGuid, newEventSequence, targetSequence, timestamp: Date.now() };
    this.#services.publish(DatastoreEventType.REWIND_COMPLETED, rewind);
    // Not awaited, and skipped if no vault subsystem is bound.
    void findService(ServiceTokens.VaultSubsystem)?.refreshVaultManifest(vaultId);
  }
}

/**
 * Used for each refusal because of other work, so callers can tell by one code that trying again
 * later may help.
 */
function refuse(datastore: DatastoreInfo | null, reason: string): RewindAnswer {
  return {
    status: "error",
    success: false,
    error: `Cannot rewind "${datastore?.name ?? "this datastore"}" because ${reason}`,
    errorCode: DATASTORE_OPERATION_IN_PROGRESS_ERROR_CODE,
  };
}

/**
 * Keeps a code only if it is a string: "ENOENT" is passed on, while the number 5 or no code gives
 * "rewind-failed".
 */
function codeOf(error: unknown): string {
  const { code } = error as { readonly code?: unknown };
  return typeof code === "string" ? code : "rewind-failed";
}
