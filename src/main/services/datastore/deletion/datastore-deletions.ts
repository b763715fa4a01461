/*
 * Refuses, runs and reports deletions of datastores, singly or in bulk. Each deletion holds a
 * guard on its datastore, is checked against running exports and conflicting operations, and then
 * goes through the saga as a tracked promise, so that shutdown can wait for it. A bulk request is
 * acknowledged at once and works in the background: it hides its datastores first, deletes them
 * one after another and puts one result for each guid into a closing event. Saga, guard and
 * running deletions are shared with the recovery of interrupted deletions, so the two cannot work
 * on the same datastore at once.
 */
import { randomUUID } from "node:crypto";
import {
  DATASTORE_OPERATION_IN_PROGRESS_ERROR_CODE,
  DatastoreEventType,
} from "../../../../../shared/channels/datastore.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { findExportObstacle } from "../../export/runs/running-exports.ts";
import type { DatastoreInfo } from "../datastore-records.ts";
import type {
  BulkDeleteAcknowledgment,
  BulkDeleteDatastoreRequest,
  BulkDeleteItemResult,
  DeleteDatastoreRequest,
  DeleteDatastoreResponse,
  PreviewDeletionRequest,
  PreviewDeletionResponse,
} from "../datastore-requests.ts";
import type { DatastoreService } from "../datastore-service.ts";
import {
  DatastoreDeletionSaga,
  type DatastoreDeletionServices,
  DELETION_PAUSED,
} from "./datastore-deletion-saga.ts";
import { DeleteRecovery } from "./delete-recovery.ts";
import { DeletionAnnouncer } from "./deletion-announcer.ts";
import type { DeletionOptions } from "./deletion-records.ts";
import { type DeleteOperationConflict, findDeleteOperationConflict } from "./find-operation-conflict.ts";
import { type GuardResult, OperationGuard } from "./operation-guard.ts";
import { previewDeletion } from "./preview-deletion.ts";
import { QueuedDatastores } from "./queued-datastores.ts";
import { RunningDeletions } from "./running-deletions.ts";

const BULK_PROGRESS_WINDOW_MS = 100;

export interface DatastoreDeletionsServices extends DatastoreDeletionServices {
  readonly datastores: Pick<DatastoreService, "getDatastoreById" | "getDatastoresByGuids">;
  /** Makes the searches of a vault fast again after much was deleted. */
  runDatabaseOptimization(vaultId: string): Promise<void>;
}

interface BulkDeletion {
  /** In the order of the request, also of datastores that there are not. */
  readonly guids: readonly string[];
  readonly datastores: ReadonlyMap<string, DatastoreInfo>;
  readonly queue: QueuedDatastores;
}

/** Answers the user's wishes to delete datastores. Nothing else may work on a datastore meanwhile. */
export class DatastoreDeletions {
  readonly #services: DatastoreDeletionsServices;
  readonly #saga: DatastoreDeletionSaga;
  /**
   * One guard for single deletions, bulk turns, recovery and whoever calls acquireDeleteGuard. A
   * second instance would let two of them work on the same datastore.
   */
  readonly #guard = new OperationGuard();
  readonly #running: RunningDeletions;
  readonly #recovery: DeleteRecovery;
  /**
   * Set while a bulk deletion runs, whatever its vault, and cleared however it ends. This is what
   * limits them to one at a time.
   */
  #activeBulkDeleteTaskId: string | undefined;

  constructor(services: DatastoreDeletionsServices) {
    this.#services = services;
    this.#saga = new DatastoreDeletionSaga(services);
    this.#running = new RunningDeletions(services.logger);
    this.#recovery = new DeleteRecovery({
      services,
      saga: this.#saga,
      guard: this.#guard,
      running: this.#running,
    });
  }

  /** As long as something is being deleted, maintenance has to wait. */
  get isDeleting(): boolean {
    return this.#running.count > 0;
  }

  /** A rewind or a prune holds the same guard as a deletion, for its whole run. */
  acquireDeleteGuard(vaultId: string, datastoreId: number, datastoreGuid?: string): GuardResult {
    return this.#guard.acquire(vaultId, datastoreId, datastoreGuid);
  }

  releaseDeleteGuard(keys: readonly string[]): void {
    this.#guard.release(keys);
  }

  /** Takes up the vault's interrupted deletions, once in a run of the application. Never fails. */
  handleVaultSelectedForDeleteRecovery(vaultId: string): Promise<void> {
    return this.#recovery.recover(vaultId);
  }

  preview(request: PreviewDeletionRequest): Promise<PreviewDeletionResponse> {
    return previewDeletion(request, this.#services);
  }

  /** For what others have deleted from a vault. */
  overwriteDeleted(vaultId: string): Promise<void> {
    return this.#running.track(this.#saga.overwriteDeleted(vaultId));
  }

  async handleDeleteDatastore(request: DeleteDatastoreRequest): Promise<DeleteDatastoreResponse> {
    const { id, vaultId, deleteFiles } = request;
    this.#logger.info("[DatastoreSubsystem] Delete request received", { id, vaultId, deleteFiles });
    // May find nothing. The request then goes on with the id alone: the export check is skipped,
    // and guard and events do without guid and name.
    const datastore = await this.#services.datastores.getDatastoreById(vaultId, id);
    const announcer = new DeletionAnnouncer(this.#services, vaultId, {
      datastoreId: id,
      ...(datastore && { datastoreGuid: datastore.guid, datastoreName: datastore.name }),
    });
    const obstacle = datastore && findExportObstacle(vaultId, datastore.guid);
    if (obstacle) return announcer.refuse({ success: false, error: obstacle });
    // Held before the search for conflicts and until the saga has ended, so no other holder can
    // slip in between check and deletion.
    const hold = this.#guard.acquire(vaultId, id, datastore?.guid);
    if (!hold.acquired) return announcer.refuse(buildOperationInProgressResponse(datastore?.name));
    try {
      const conflict = this.#findConflict(vaultId, id, datastore?.guid, announcer.correlationId);
      if (conflict) {
        return announcer.refuse(buildOperationInProgressResponse(datastore?.name, conflict), conflict);
      }
      // Comes after the last refusal: a refused request does not announce a start.
      announcer.start();
      const result = await this.#running.whileAwake(() =>
        announcer.reportProgress((onProgress) =>
          this.#running.track(this.#saga.deleteDatastore(vaultId, id, { deleteFiles, onProgress })),
        ),
      );
      if (result.deletedDatastore) {
        announcer.complete(result.blocksDeleted ?? 0, result.deletedDatastore);
      } else {
        announcer.fail(result.error ?? "Unknown error", result.errorCode);
      }
      return result;
    } finally {
      this.#guard.release(hold.keys);
    }
  }

  /** Answers at once. Events tell the rest. */
  handleBulkDelete(request: BulkDeleteDatastoreRequest): BulkDeleteAcknowledgment {
    // No await lies between this check and the assignment below, so two requests in quick
    // succession cannot both pass.
    if (this.#activeBulkDeleteTaskId) {
      this.#logger.warn("[DatastoreSubsystem] Bulk delete rejected — already in progress");
      const message = "Another bulk delete operation is already in progress";
      return { accepted: false, taskId: "", message };
    }
    const taskId = randomUUID();
    const { vaultId, datastoreGuids } = request;
    const count = datastoreGuids.length;
    this.#activeBulkDeleteTaskId = taskId;
    this.#logger.info("[DatastoreSubsystem] Bulk delete request received", { taskId, count, vaultId });
    // Not awaited, so the answer does not wait for the work. Rejections need no handler here,
    // since #runBulkDelete catches them and publishes them as an event.
    void this.#runBulkDelete(taskId, request);
    return { accepted: true, taskId, message: `Bulk delete of ${count} datastores queued` };
  }

  /** Waits for the batches at work. What is left then is deleted after the next start. */
  async shutdown(): Promise<void> {
    // Asked for before the count is read: bulk items whose turn comes later then end as paused,
    // and only the work already running has to be waited for.
    this.#saga.requestDeletionAbort();
    const { count } = this.#running;
    if (count === 0) return;
    this.#logger.info("[DatastoreSubsystem] Awaiting in-flight delete sweep(s)", { count });
    await this.#running.whenSettled();
  }

  get #logger(): NamedLogger {
    return this.#services.logger;
  }

  /**
   * Answers the refusal, or undefined when neither an export nor a conflict was found. The queue
   * can ask through isInUse, and #deleteQueued asks right before the saga starts.
   */
  #refuseIfInUse(vaultId: string, { _id, guid, name }: DatastoreInfo): DeleteDatastoreResponse | undefined {
    const error = findExportObstacle(vaultId, guid);
    if (error) return { success: false, error };
    const conflict = this.#findConflict(vaultId, _id, guid);
    return conflict ? buildOperationInProgressResponse(name, conflict) : undefined;
  }

  #findConflict(
    vaultId: string,
    datastoreId: number,
    datastoreGuid?: string,
    correlationId?: string,
  ): DeleteOperationConflict | null {
    const target = { vaultId, datastoreId, datastoreGuid };
    const { dbInfra } = this.#services;
    const { conflict, guardEvaluated } = findDeleteOperationConflict(target, dbInfra, this.#logger);
    if (!guardEvaluated) {
      this.#logger.error(
        "[DatastoreSubsystem] Proceeding with destructive datastore delete without a verified cross-op conflict check (eventstore guard unavailable)",
        { ...target, correlationId },
      );
    }
    return conflict;
  }

  async #runBulkDelete(taskId: string, request: BulkDeleteDatastoreRequest): Promise<void> {
    try {
      await this.#running.whileAwake(() => this.#executeBulkDelete(taskId, request));
    } catch (error) {
      // Failures of single items do not come here, as #deleteBulkItem turns them into results.
      // What does is, for example, a failed lookup or a failure to hide the datastores.
      this.#logger.error("[DatastoreSubsystem] Bulk delete pipeline failed", { taskId, error });
      const failure = { taskId, error: messageOf(error) || "Unknown error", timestamp: Date.now() };
      this.#services.publish(DatastoreEventType.BULK_DELETE_FAILED, failure);
    } finally {
      this.#activeBulkDeleteTaskId = undefined;
    }
  }

  async #executeBulkDelete(taskId: string, request: BulkDeleteDatastoreRequest): Promise<void> {
    const { vaultId, deleteFiles } = request;
    // A guid named twice is deleted once, at its first place: a, b, a becomes a, b. The
    // acknowledgment still counts 3, the events count 2.
    const guids = [...new Set(request.datastoreGuids)];
    const datastores = await this.#services.datastores.getDatastoresByGuids(vaultId, guids);
    const queue = new QueuedDatastores({
      vaultId,
      saga: this.#saga,
      guard: this.#guard,
      logger: this.#logger,
      isInUse: (datastore) => this.#refuseIfInUse(vaultId, datastore) !== undefined,
    });
    try {
      // All are hidden before the first is deleted, and the caches hear of it right after, so that
      // datastores still waiting for their turn are already gone from view.
      await queue.hide([...datastores.values()], deleteFiles);
      this.#services.publishCacheInvalidation({ vaultId, ids: [...datastores.keys()], operation: "delete" });
      await this.#deleteInTurn(taskId, request, { guids, datastores, queue });
    } finally {
      queue.end();
    }
  }

  async #deleteInTurn(
    taskId: string,
    { vaultId, deleteFiles }: BulkDeleteDatastoreRequest,
    { guids, datastores, queue }: BulkDeletion,
  ): Promise<void> {
    const results: BulkDeleteItemResult[] = [];
    const countFailures = () => results.filter(({ success }) => !success).length;
    let reportedAt = Number.NEGATIVE_INFINITY;
    // The last guid that has a datastore, which need not be the last of the request. With a, b, x
    // and no datastore for x it is b: a is deleted with isFollowed true, b with false.
    const lastGuid = guids.findLast((guid) => datastores.has(guid));
    for (const [index, guid] of guids.entries()) {
      const datastore = datastores.get(guid);
      if (!datastore) {
        results.push({ guid, name: guid, success: false, error: "Datastore not found" });
        continue;
      }
      const now = performance.now();
      // The first datastore found passes in any case, since reportedAt starts at minus infinity.
      // Items beginning at 0, 40 and 110 ms give events at 0 and 110, because 40 lies within the
      // window.
      if (now - reportedAt >= BULK_PROGRESS_WINDOW_MS) {
        reportedAt = now;
        this.#services.publish(DatastoreEventType.BULK_DELETE_PROGRESS, {
          taskId,
          completedCount: index,
          totalCount: guids.length,
          currentName: datastore.name,
          failedCount: countFailures(),
          timestamp: Date.now(),
        });
      }
      const options = { deleteFiles, isFollowed: guid !== lastGuid };
      results.push(await this.#deleteBulkItem(vaultId, datastore, queue, options));
      const progress = `${index + 1}/${guids.length}`;
      this.#logger.debug("[DatastoreSubsystem] Bulk delete item processed", { taskId, guid, progress });
    }
    const totalFailed = countFailures();
    const totalDeleted = results.length - totalFailed;
    // Done once for the whole request rather than after each item. Without any success there is
    // nothing to tidy up, and during shutdown the databases are about to close.
    if (totalDeleted > 0 && !this.#saga.isDeletionAbortRequested()) {
      // Only the last deletion was asked for with isFollowed false. If it failed or was refused,
      // the overwriting is made up for here: with a deleted and b refused, totalDeleted is 1 and
      // isOverwritten false, so overwriteDeleted runs.
      const isOverwritten = results.some(({ guid, success }) => guid === lastGuid && success);
      if (!isOverwritten) await this.overwriteDeleted(vaultId);
      await this.#services.runDatabaseOptimization(vaultId);
    }
    // Each guid has left exactly one result, so deleted and failed add up to requested. Items
    // paused by shutdown count as failed.
    const counts = { totalRequested: guids.length, totalDeleted, totalFailed };
    this.#services.publish(DatastoreEventType.BULK_DELETE_COMPLETED, {
      taskId,
      ...counts,
      results,
      timestamp: Date.now(),
    });
    this.#logger.info("[DatastoreSubsystem] Bulk delete completed", { taskId, ...counts });
  }

  async #deleteBulkItem(
    vaultId: string,
    datastore: DatastoreInfo,
    queue: QueuedDatastores,
    options: DeletionOptions,
  ): Promise<BulkDeleteItemResult> {
    const { guid, name } = datastore;
    try {
      const result = await this.#deleteQueued(vaultId, datastore, queue, options);
      const { success, blocksDeleted, filesDeleted, error, errorCode } = result;
      if (success) {
        this.#services.publishCacheInvalidation({ vaultId, ids: [guid], operation: "delete" });
        return { guid, name, success, blocksDeleted, filesDeleted };
      }
      return {
        guid,
        name,
        success,
        error: error ?? "Delete returned failure",
        ...(errorCode && { errorCode }),
      };
    } catch (error) {
      this.#logger.error("[DatastoreSubsystem] Bulk delete item failed", { guid, error });
      return { guid, name, success: false, error: messageOf(error) };
    }
  }

  async #deleteQueued(
    vaultId: string,
    datastore: DatastoreInfo,
    queue: QueuedDatastores,
    options: DeletionOptions,
  ): Promise<DeleteDatastoreResponse> {
    // The databases are about to close. The next start finds what was hidden, and deletes it.
    if (this.#saga.isDeletionAbortRequested()) return DELETION_PAUSED;
    const { _id, guid, name } = datastore;
    const hold = queue.takeTurn(datastore);
    if (!hold.acquired) return buildOperationInProgressResponse(name);
    try {
      // Checked now, with the guard held, because an export or another operation may have begun
      // while earlier items were being deleted.
      const result =
        this.#refuseIfInUse(vaultId, datastore) ??
        (await this.#running.track(this.#saga.deleteDatastore(vaultId, _id, options)));
      // A real failure or a refusal brings the datastore back into view. A paused one is left
      // hidden, as that is how the next start finds it.
      if (!result.success && result.errorCode !== DELETION_PAUSED.errorCode) {
        await queue.showAgain(datastore);
        this.#services.publishCacheInvalidation({ vaultId, ids: [guid], operation: "delete" });
      }
      return result;
    } finally {
      this.#guard.release(hold.keys);
    }
  }
}

/**
 * Without a conflict it speaks of a guard that is already held; a conflict is named by its type
 * and correlation. An undefined name takes the default, which gives "Cannot delete this datastore
 * because another delete operation is still running."
 */
function buildOperationInProgressResponse(
  name = "this datastore",
  conflict?: DeleteOperationConflict,
): DeleteDatastoreResponse {
  const what = conflict
    ? `${conflict.operationType} operation ${conflict.correlation}`
    : "another delete operation";
  return {
    success: false,
    error: `Cannot delete ${name} because ${what} is still running. Wait for it to finish, then try again.`,
    errorCode: DATASTORE_OPERATION_IN_PROGRESS_ERROR_CODE,
  };
}
