/*
 * Deletes datastores from a vault: the mark comes first, then a DeletionSweep removes the content
 * in batches. Around the sweep, the datastore's scheduled tasks are suspended beforehand and
 * removed afterwards, or restored when a new deletion fails. One abort flag, shared with the
 * sweeps, pauses them when the application ends; resumeDeletion later continues from what the mark
 * left in the vault. Datastores can also be hidden ahead of their turn and shown again if their
 * deletion is refused.
 */
import { DatastoreEventType } from "../../../../../shared/channels/datastore.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import {
  isDatastoreOfProject,
  prepareDatastoreDeletion,
} from "../../../database/storage/datastore-lifecycle.ts";
import {
  keepDatastoreFolders,
  listKeptDatastoreFolders,
  releaseDatastoreFolder,
} from "../../../database/vault/kept-datastore-folders.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import { VaultWorker } from "../../../database/worker/vault-worker.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { separateClosedTexts } from "../../augmentation/texts/separate-closed-texts.ts";
import { findExportObstacle } from "../../export/runs/running-exports.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import type { DatastoreInfo } from "../datastore-records.ts";
import type { DeleteDatastoreResponse } from "../datastore-requests.ts";
import type { DatastoreService } from "../datastore-service.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import type { DatastoreVectors } from "../vectors/datastore-vectors.ts";
import { DatastoreSchedules, type ScheduledDatastore } from "./datastore-schedules.ts";
import { deleteDependents } from "./delete-dependents.ts";
import type { DeletionChannels } from "./deletion-announcer.ts";
import type { DeletionOptions, ResumeDeletionOutcome } from "./deletion-records.ts";
import {
  type BlockCounts,
  markDatastoreDeleting,
  readDeletionRetryCount,
  unmarkDatastoreDeleting,
  writeDeletionRetryCount,
} from "./deletion-state.ts";
import { DeletionSweep, type DeletionSweepServices, type DeletionTarget } from "./deletion-sweep.ts";
import { overwriteDeleted } from "./overwrite-deleted.ts";

/**
 * Stored with the mark as its origin, both for a deletion that begins now and for datastores
 * hidden until their turn.
 */
const REQUESTED_BY_USER = "user-delete";

/**
 * One shared object, so a caller can recognize the pause by comparing with it. It says success:
 * false although nothing went wrong: the mark stays, and the rest is deleted later. refuse() can
 * be called up here because function declarations are hoisted.
 */
export const DELETION_PAUSED = refuse(
  "Datastore deletion was interrupted and will resume",
  "DELETION_PAUSED",
);

type DatastoreName = Pick<DatastoreInfo, "_id" | "guid">;

/**
 * The context service and the database infrastructure may be missing, which is why the methods
 * below check for them before they touch a vault.
 */
export interface DatastoreDeletionServices
  extends Pick<DatastoreServices, "logger" | "contextService" | "dbInfra">,
    Pick<DeletionSweepServices, "cleanupEmbeddingsForDeletedBlocks">,
    Pick<DatastoreVectors, "cleanupEmbeddingsOfTexts">,
    DeletionChannels {
  readonly datastores: Pick<DatastoreService, "getDatastoreById">;
}

/**
 * Deletes datastores of any size. A datastore is first marked, which hides it at once, then removed step by step. What
 * an end of the application interrupts is taken up again later, never taken back.
 */
export class DatastoreDeletionSaga {
  readonly #services: DatastoreDeletionServices;
  readonly #sweepServices: DeletionSweepServices;
  /**
   * Goes from false to true once and is not reset, so after that no sweep of this object runs to
   * its end.
   */
  #deletionAbortRequested = false;

  constructor(services: DatastoreDeletionServices) {
    this.#services = services;
    this.#sweepServices = {
      logger: services.logger,
      worker: new VaultWorker(services),
      cleanupEmbeddingsForDeletedBlocks: services.cleanupEmbeddingsForDeletedBlocks,
      // Opens the vault when the sweep calls it. Inside, deleteDependents is the imported
      // function: a method in an object literal does not put its own name in scope.
      async deleteDependents(vaultId, datastore) {
        const vault = await openUserVault(vaultId, services);
        await deleteDependents(vault, { datastore }, { removeVectors: services.cleanupEmbeddingsOfTexts });
      },
      // A function and not the value, so that a sweep already running sees the flag change. The
      // arrow keeps "this" even when overwriteDeleted takes the function out of the object.
      isDeletionAbortRequested: () => this.#deletionAbortRequested,
    };
  }

  /** Has every deletion stop after its current batch, for good: the application ends. */
  requestDeletionAbort(): void {
    this.#deletionAbortRequested = true;
  }

  isDeletionAbortRequested(): boolean {
    return this.#deletionAbortRequested;
  }

  /**
   * Without a pool, overwriteDeleted does nothing.
   */
  hasWorkerPool(): boolean {
    return this.#sweepServices.worker.resolveWorkerPool() !== undefined;
  }

  /** For what others have deleted from a vault. Never fails: maintenance would do it, too. */
  async overwriteDeleted(vaultId: string): Promise<void> {
    const { isDeletionAbortRequested, worker } = this.#sweepServices;
    const workerPool = worker.resolveWorkerPool();
    const databasePath = worker.getVaultDatabasePath(vaultId);
    // Nothing to work with, so the free space stays as it is and nothing is logged.
    if (!workerPool || !databasePath) return;
    const gate = getVaultCommitGate();
    // Holds the vault's commit gate while the worker overwrites. It is acquired before the try, so
    // that the finally block releases a gate that is really held.
    await gate.acquire(vaultId, "manual");
    try {
      const run = await worker.open(workerPool, vaultId);
      // Gets the abort function as well, so that the end of the application can cut the work
      // short.
      await overwriteDeleted(run, databasePath, isDeletionAbortRequested);
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      this.#logger.warn("[DatastoreService] Free space is left to maintenance", details);
    } finally {
      gate.release(vaultId);
    }
  }

  /** Those whose turn comes later. Whatever ends the application meanwhile, they are deleted after the next start. */
  async hideDatastores(
    vaultId: string,
    datastores: readonly DatastoreName[],
    deleteFiles = true,
  ): Promise<void> {
    // Marks the whole list in a single write and passes on those that were newly hidden. Nothing
    // is removed yet.
    const hidden = await this.#writeToVault(vaultId, (vault) => {
      // This filter does the marking as a side effect. The check for a project comes first: a
      // datastore that belongs to one is skipped before its mark or its folder is touched.
      const marked = datastores.filter(
        (datastore) =>
          !isDatastoreOfProject(vault, datastore._id) && markDatastore(vault, datastore, deleteFiles),
      );
      // The AI finds nothing any more of what was derived from them either.
      separateClosedTexts(vault);
      return marked;
    });
    // After the write has succeeded, so nobody hears of a datastore as hidden whose mark was not
    // stored.
    for (const { _id } of hidden) this.#announceHidden(vaultId, _id);
  }

  /** After its deletion was refused. Answers whether it is back: what has lost anything stays hidden. */
  showDatastoreAgain(vaultId: string, { _id, guid }: DatastoreName, status: string): Promise<boolean> {
    // The opposite of hideDatastores. The given status is the one the datastore gets back, if it
    // can come back at all.
    return this.#writeToVault(vaultId, (vault) => {
      const isBack = unmarkDatastoreDeleting(vault, _id, status);
      // The folder is released only together with the mark. If the datastore stays hidden, the
      // note to keep its files must survive, because resumeDeletion reads it. The texts are
      // separated in both cases.
      if (isBack) releaseDatastoreFolder(vault, guid);
      separateClosedTexts(vault);
      return isBack;
    });
  }

  async deleteDatastore(
    vaultId: string,
    id: number,
    { deleteFiles = true, ...options }: DeletionOptions = {},
  ): Promise<DeleteDatastoreResponse> {
    // What stands in the way is answered as a refusal with a code: SERVICE_ERROR, AUTH_ERROR or
    // NOT_FOUND before anything is changed, DB_ERROR when the deletion itself throws. Callers have
    // to look at success.
    const { contextService, dbInfra } = this.#services;
    if (!contextService || !dbInfra) {
      this.#logger.error("[DatastoreService] Services not initialized for deletion");
      return refuse("Services not initialized", "SERVICE_ERROR");
    }
    const context = await this.#findActiveUserContext();
    if (!context) return refuse("No user context", "AUTH_ERROR");
    const api = new DatabaseAPI(context, dbInfra);
    // Finds the datastore and counts its blocks. The counts are logged, then stored with the mark.
    const target = await prepareDatastoreDeletion(api, { vaultId, datastoreId: id });
    if (!target.success) return refuse(target.error || "Datastore not found", "NOT_FOUND");
    const { blockCount, rootBlockCount } = target;
    const { guid, name } = target.datastore;
    const details = { vaultId, id, guid, name, blockCount, rootBlockCount, deleteFiles };
    this.#logger.info("[DatastoreService] Deleting datastore", details);
    try {
      // deleteFiles is put back with its default filled in. markDatastore would take undefined as
      // a wish to keep the files.
      return await this.#deletePrepared(api, vaultId, target, { deleteFiles, ...options });
    } catch (error) {
      const failure = { vaultId, id, error: messageOf(error) };
      this.#logger.error("[DatastoreService] Failed to delete datastore", failure);
      return refuse(messageOf(error), "DB_ERROR");
    }
  }

  /** Takes up an interrupted deletion, also one that was taken up too often to go on by itself. */
  async resumeDeletion(
    vaultId: string,
    id: number,
    triggeredBy: string,
    { onProgress }: Pick<DeletionOptions, "onProgress"> = {},
  ): Promise<ResumeDeletionOutcome> {
    // Each way out has its reason: "error", "aborted", "not_found" or "not_resumable". Up to the
    // counting of the attempt nothing is written, so a call that ends earlier costs no attempt.
    const { contextService, dbInfra, datastores } = this.#services;
    if (!contextService || !dbInfra) {
      this.#logger.error("[DatastoreService] Services not initialized for resume");
      return { ok: false, reason: "error" };
    }
    // While the application ends, a sweep would stop at once. Answering here saves the writes for
    // counting and uncounting.
    if (this.#deletionAbortRequested) return { ok: false, reason: "aborted" };
    const datastore = await datastores.getDatastoreById(vaultId, id);
    if (!datastore) return { ok: false, reason: "not_found" };
    // Without the mark there is no deletion to continue, and the datastore must not be touched.
    if (datastore.status !== "deleting") return { ok: false, reason: "not_resumable" };
    const context = await this.#findActiveUserContext();
    if (!context) return { ok: false, reason: "error" };
    const api = new DatabaseAPI(context, dbInfra);
    const { guid, blockCount } = datastore;
    const names = { vaultId, id, guid };

    // Counted before the work, so that an attempt which takes the application down with it counts
    // as well. From 2, the vault now holds 3: an abort puts back 2, a failure leaves 3.
    const previousCount = await this.#countAttempt(api, vaultId, id);
    this.#logger.info("[DatastoreService] Resuming interrupted datastore deletion", {
      ...names,
      triggeredBy,
      blockCount,
    });
    // Unlike in a new deletion, a failure here is just logged. The datastore is already hidden and
    // partly gone, so finishing matters more than its schedules.
    const schedules = await this.#suspendSchedules({ vaultId, guid });
    try {
      // The sweep expects undefined where the record has null. No root blocks are counted here,
      // and the mark, which stores the counts, is not written again.
      const target = {
        datastore: { ...datastore, datasourceName: datastore.datasourceName ?? undefined },
        blockCount,
        rootBlockCount: 0,
      };
      // The caller doesn't say what happens to the files. The first request left its choice in the
      // vault: a folder on the list of kept ones stays.
      const deleteFiles = !listKeptDatastoreFolders(api.vault(vaultId)).includes(guid);
      const sweep = new DeletionSweep(this.#sweepServices, api, vaultId, target, { deleteFiles, onProgress });
      const { aborted, blocksDeleted } = await sweep.run();
      // Stopped by the end of the application, not by a fault, so the attempt is given back. The
      // schedules remain suspended, since the datastore is still being deleted.
      if (aborted) {
        await this.#uncountAttempt(api, vaultId, id, previousCount);
        this.#logger.info(
          "[DatastoreService] Resume interrupted again; will retry on next activation",
          names,
        );
        return { ok: false, reason: "aborted", blocksDeleted };
      }
      // Trouble with the schedules no longer changes the outcome: the content is gone, and ok:
      // true follows.
      await this.#removeSchedules(schedules);
      this.#logger.info("[DatastoreService] Resumed datastore deletion completed", {
        ...names,
        blocksDeleted,
      });
      return { ok: true, blocksDeleted };
    } catch (error) {
      // The attempt stays counted here, in contrast to an abort.
      this.#logger.error("[DatastoreService] resumeDeletion failed", { ...names, error: messageOf(error) });
      return { ok: false, reason: "error" };
    }
  }

  get #logger(): NamedLogger {
    return this.#services.logger;
  }

  /**
   * Turns an error into undefined, so callers need one check for "nobody is active". What follows
   * from it is up to them: deleteDatastore and resumeDeletion answer, #writeToVault throws.
   */
  async #findActiveUserContext(): Promise<ExecutionContext | undefined> {
    try {
      return await this.#services.contextService?.getActiveUserContext();
    } catch (error) {
      this.#logger.warn("[DatastoreService] No user is active", { error: messageOf(error) });
      return undefined;
    }
  }

  /**
   * For writes outside a running deletion. It throws when no user is active, so callers of
   * hideDatastores and showDatastoreAgain have to expect a rejection instead of a refusal.
   */
  async #writeToVault<Result>(vaultId: string, write: (vault: QueryConnection) => Result): Promise<Result> {
    const { dbInfra } = this.#services;
    const context = await this.#findActiveUserContext();
    if (!context || !dbInfra) throw new Error("Nobody may change the vault now");
    const api = new DatabaseAPI(context, dbInfra);
    return writeWithoutStalling(() => api.vault(vaultId), write);
  }

  async #deletePrepared(
    api: DatabaseAPI,
    vaultId: string,
    target: DeletionTarget,
    options: DeletionOptions,
  ): Promise<DeleteDatastoreResponse> {
    // The schedules are dealt with before the mark. As long as they stand in the way, the
    // datastore stays visible and complete.
    const { _id, guid, name } = target.datastore;
    // Required here: without the scheduler nobody could tell whether a task is working on the
    // datastore. The false passed below says that no schedule was changed.
    const scheduler = findService(ServiceTokens.SchedulerSubsystem);
    if (!scheduler) {
      return buildScheduleCleanupFailure(
        name,
        "SchedulerSubsystem unavailable for datastore deletion",
        false,
      );
    }
    const schedules = new DatastoreSchedules(scheduler, { vaultId, guid }, this.#logger);
    // A running task is not interrupted; the deletion is refused before anything is suspended.
    const running = schedules.findRunning();
    if (running) return buildScheduleCleanupFailure(name, running, false);
    try {
      // If this fails, some tasks may already have been changed, hence true in the answer below.
      await schedules.suspend();
    } catch (error) {
      const details = { guid, error: messageOf(error) };
      this.#logger.error("[DatastoreService] Failed to suspend datastore scheduler tasks", details);
      return buildScheduleCleanupFailure(name, messageOf(error), true);
    }

    try {
      // The mark must be stored before tables are told to read again; otherwise they could find
      // the datastore once more. The sweep comes last, as it is the long part.
      await this.#mark(api, vaultId, target, options);
      // From now on nobody finds its blocks, although they go little by little.
      this.#services.publishCacheInvalidation({ vaultId, ids: [String(_id)], operation: "delete" });
      const outcome = await new DeletionSweep(this.#sweepServices, api, vaultId, target, options).run();
      // The schedules are neither restored nor removed: the datastore is still marked, and its
      // tasks must not run on what is left of it.
      if (outcome.aborted) {
        this.#logger.info("[DatastoreService] Datastore deletion paused; will resume", { vaultId, id: _id });
        return DELETION_PAUSED;
      }
      const { blocksDeleted, filesDeleted } = outcome;
      // The datastore is gone at this point. A failure returned from here concerns leftover tasks,
      // although the answer says success: false.
      const failure = await this.#finalizeSchedules(schedules, name);
      if (failure) return failure;
      this.#logger.info("[DatastoreService] Database deletion completed", { vaultId, guid, blocksDeleted });
      this.#logger.info("[DatastoreService] Datastore deleted successfully", {
        vaultId,
        guid,
        blocksDeleted,
      });
      return { success: true, deletedDatastore: { _id, guid, name }, blocksDeleted, filesDeleted };
    } catch (error) {
      // Reached when marking or sweeping throws. The tasks get their former state back, then the
      // error goes on to deleteDatastore, which logs it and answers DB_ERROR.
      await schedules.restore();
      throw error;
    }
  }

  async #mark(
    api: DatabaseAPI,
    vaultId: string,
    { datastore: { _id, guid }, blockCount, rootBlockCount, entryCount }: DeletionTarget,
    { deleteFiles }: DeletionOptions,
  ): Promise<void> {
    // Stored with the mark. hideDatastores marks without counts, since it has not prepared the
    // deletion yet.
    const counts = { blockCount, rootBlockCount, entryCount };
    const isHidden = await writeWithoutStalling(
      () => api.vault(vaultId),
      (vault) => {
        // It may have begun while an import kept the deletion waiting. From now on, none finds the datastore.
        const obstacle = findExportObstacle(vaultId, guid);
        // Thrown inside the write, before the mark, so the datastore stays visible. The text
        // reaches the user as the error of the refusal.
        if (obstacle) throw new Error(obstacle);
        return markDatastore(vault, { _id, guid }, deleteFiles, counts);
      },
    );
    // Follows the answer of the marking, so a datastore that hideDatastores has announced before
    // need not be announced again.
    if (isHidden) this.#announceHidden(vaultId, _id);
  }

  /** For the AI, it is closed from now on: an answer that is being written may have read in it. */
  #announceHidden(vaultId: string, datastoreId: number): void {
    // The same event as for a change of access by the user, so listeners need no second case. Just
    // the event says "denied"; no access setting is written here.
    const update = { vaultId, datastoreId, aiAccess: "denied", timestamp: Date.now() };
    this.#services.publish(DatastoreEventType.AI_ACCESS_UPDATED, update);
  }

  /** Answers what is wrong although the datastore is gone. */
  async #finalizeSchedules(
    schedules: DatastoreSchedules,
    name: string,
  ): Promise<DeleteDatastoreResponse | undefined> {
    // An empty list means that nothing is left over, and undefined stands for "no failure". With
    // tasks a and b remaining, the reason reads "Remaining task(s): a, b". The block on the
    // schedules is lifted on each of these ways.
    try {
      const remaining = await schedules.remove();
      if (remaining.length === 0) return undefined;
      this.#logger.warn("[DatastoreService] Datastore schedule cleanup incomplete", { taskIds: remaining });
      return buildScheduleCleanupFailure(name, `Remaining task(s): ${remaining.join(", ")}`, true);
    } catch (error) {
      const details = { error: messageOf(error) };
      this.#logger.error("[DatastoreService] Failed to finalize datastore schedule cleanup", details);
      return buildScheduleCleanupFailure(name, messageOf(error), true);
    } finally {
      schedules.unblock();
    }
  }

  async #suspendSchedules(datastore: ScheduledDatastore): Promise<DatastoreSchedules | undefined> {
    // Declared outside the try, so that the object is returned even when suspending failed.
    // #removeSchedules can then still try to remove the tasks. It stays undefined when there is no
    // scheduler.
    let schedules: DatastoreSchedules | undefined;
    try {
      const scheduler = findService(ServiceTokens.SchedulerSubsystem);
      schedules = scheduler && new DatastoreSchedules(scheduler, datastore, this.#logger);
      await schedules?.suspend();
    } catch (error) {
      const details = { guid: datastore.guid, error: messageOf(error) };
      this.#logger.warn("[DatastoreService] resumeDeletion: failed to suspend schedules", details);
    }
    return schedules;
  }

  /**
   * The mild counterpart of #finalizeSchedules for resumed deletions: errors are logged and
   * nothing is answered. The block is lifted in any case.
   */
  async #removeSchedules(schedules: DatastoreSchedules | undefined): Promise<void> {
    try {
      await schedules?.remove();
    } catch (error) {
      const details = { error: messageOf(error) };
      this.#logger.warn("[DatastoreService] resumeDeletion: failed to finalize schedule cleanup", details);
    } finally {
      schedules?.unblock();
    }
  }

  /** Answers how many there were before, or nothing when that could not be changed. */
  async #countAttempt(api: DatabaseAPI, vaultId: string, id: number): Promise<number | undefined> {
    try {
      return await writeWithoutStalling(
        () => api.vault(vaultId),
        (vault) => {
          // Reading and raising happen in the same write, so no other write through this
          // connection comes between them.
          const previousCount = readDeletionRetryCount(vault, id);
          writeDeletionRetryCount(vault, id, previousCount + 1);
          return previousCount;
        },
      );
    } catch (error) {
      // An uncounted attempt is no reason to give up the deletion. The undefined tells
      // #uncountAttempt to leave the number alone.
      const details = { vaultId, id, error: messageOf(error) };
      this.#logger.warn("[DatastoreService] resumeDeletion: failed to record retry count", details);
      return undefined;
    }
  }

  // Only failures use up the attempts.
  async #uncountAttempt(
    api: DatabaseAPI,
    vaultId: string,
    id: number,
    previousCount: number | undefined,
  ): Promise<void> {
    // Compared with undefined on purpose: 0 is the usual count before a first attempt and has to
    // be written back.
    if (previousCount === undefined) return;
    try {
      await writeWithoutStalling(
        () => api.vault(vaultId),
        (vault) => writeDeletionRetryCount(vault, id, previousCount),
      );
    } catch (error) {
      // If this fails, the count stays one too high. The outcome is still "aborted".
      const details = { vaultId, id, error: messageOf(error) };
      this.#logger.warn(
        "[DatastoreService] resumeDeletion: failed to roll back retry count after abort",
        details,
      );
    }
  }
}

/**
 * Writes the choice about the files and the mark through the same connection, so that a resumed
 * deletion finds both. Answers what markDatastoreDeleting says, which decides whether the hiding
 * is announced.
 */
function markDatastore(
  vault: QueryConnection,
  { _id, guid }: DatastoreName,
  deleteFiles: boolean | undefined,
  counts?: BlockCounts,
): boolean {
  // Releasing also undoes an earlier wish to keep the folder, so the latest request counts. A
  // missing deleteFiles keeps the files, the choice that loses nothing.
  if (deleteFiles) releaseDatastoreFolder(vault, guid);
  else keepDatastoreFolders(vault, [guid]);
  return markDatastoreDeleting(vault, _id, REQUESTED_BY_USER, Date.now(), counts);
}

/**
 * Returns the refusal instead of throwing it, so the codes reach the caller as part of a normal
 * answer.
 */
function refuse(error: string, errorCode: string): DeleteDatastoreResponse {
  return { success: false, error, errorCode };
}

/**
 * The flag picks the wording, not the code. For a datastore "Sales", false gives "Sales" cannot be
 * deleted now, and true says that the schedules of "Sales" could not be cleaned up. The reason
 * follows as a sentence of its own.
 */
function buildScheduleCleanupFailure(
  name: string,
  reason: string,
  hasChangedSchedules: boolean,
): DeleteDatastoreResponse {
  const failure = hasChangedSchedules
    ? `The schedules of "${name}" could not be cleaned up`
    : `"${name}" cannot be deleted now`;
  return refuse(`${failure}. ${reason}`, "SCHEDULE_CLEANUP_FAILED");
}
