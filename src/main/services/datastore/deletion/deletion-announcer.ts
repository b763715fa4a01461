/*
 * Turns the course of one deletion into events on the channels it is given. One instance serves
 * one attempt: its correlation id is made in the constructor and goes with each event sent through
 * `#publish`, which ties start, progress and outcome together. An attempt runs either through
 * `start`, `reportProgress` and then `complete` or `fail`, or through `refuse` alone, which sends
 * a start and a failure itself.
 */
import { randomUUID } from "node:crypto";
import { DatastoreEventType } from "../../../../../shared/channels/datastore.ts";
import { vaultDatabaseName } from "../../../database/vault-names.ts";
import type { PublishOptions } from "../../../interfaces/SubSystem/base/subsystem-base-class.ts";
import type { DeleteDatastoreResponse } from "../datastore-requests.ts";
import type { DeletionProgress } from "./deletion-records.ts";
import type { DeleteOperationConflict } from "./find-operation-conflict.ts";
import { ProgressThrottle } from "./progress-throttle.ts";

const PROGRESS_WINDOW_MS = 250;

export interface DeletionChannels {
  publish(eventName: string, payload: unknown, options?: PublishOptions): void;
  /** Has the window's tables read the datastores again. */
  publishCacheInvalidation(change: {
    readonly vaultId: string;
    readonly ids: readonly string[];
    readonly operation: "delete";
  }): void;
}

/** What is known of the datastore: little when there is none of this id. */
export interface DeletionSubject {
  readonly datastoreId: number;
  readonly datastoreGuid?: string | undefined;
  readonly datastoreName?: string | undefined;
}

/** Tells the window and the event store what becomes of one wish to delete a datastore. */
export class DeletionAnnouncer {
  readonly correlationId: string;
  readonly #channels: DeletionChannels;
  readonly #vaultId: string;
  readonly #subject: DeletionSubject;

  constructor(channels: DeletionChannels, vaultId: string, subject: DeletionSubject) {
    this.#channels = channels;
    // Converted once here, so that the correlation id, the metadata and the cache invalidation all
    // name the vault in the same form.
    this.#vaultId = vaultDatabaseName(vaultId);
    this.#subject = subject;
    // The random part keeps a second attempt at the same datastore apart from the first.
    this.correlationId = `datastore-delete:${this.#vaultId}:${subject.datastoreId}:${randomUUID()}`;
  }

  start(): void {
    this.#publish(DatastoreEventType.DELETE_STARTED);
  }

  /** Reports what the work tells of its progress, the last of it before anything that follows. */
  async reportProgress<Result>(
    work: (onProgress: (progress: DeletionProgress) => void) => Promise<Result>,
  ): Promise<Result> {
    const throttle = new ProgressThrottle<DeletionProgress>(PROGRESS_WINDOW_MS, (progress) =>
      this.#publish(DatastoreEventType.DELETE_PROGRESS, { ...progress, percentage: percentageOf(progress) }),
    );
    // `finally` ends the throttle when the work fails too, and before the caller gets the result
    // or the error. A `complete` or `fail` sent afterwards therefore can't overtake progress.
    try {
      return await work((progress) => throttle.report(progress));
    } finally {
      throttle.end();
    }
  }

  complete(blocksDeleted: number, datastore: { _id: number; guid: string; name: string }): void {
    const { _id, guid, name } = datastore;
    this.#publish(DatastoreEventType.DELETE_COMPLETED, {
      datastoreGuid: guid,
      datastoreName: name,
      blocksDeleted,
    });
    // Goes past `#publish`, so it carries neither the correlation id nor the subject's fields.
    this.#channels.publish(DatastoreEventType.DATASTORE_DELETED, {
      datastore: { _id, guid, name },
      timestamp: Date.now(),
    });
    this.#channels.publishCacheInvalidation({
      vaultId: this.#vaultId,
      ids: [String(_id)],
      operation: "delete",
    });
  }

  fail(error: string, errorCode?: string): void {
    this.#publish(DatastoreEventType.DELETE_FAILED, { error, ...(errorCode && { errorCode }) });
  }

  /** Leaves a record of a wish that was not even tried. */
  refuse(
    response: DeleteDatastoreResponse,
    conflict?: DeleteOperationConflict | null,
  ): DeleteDatastoreResponse {
    // The default steps in only where `error` is undefined; an empty text stays empty.
    const { error = "Delete blocked by another operation", errorCode } = response;
    this.#publish(DatastoreEventType.DELETE_STARTED, { blocked: true });
    this.#publish(DatastoreEventType.DELETE_FAILED, {
      blocked: true,
      error,
      errorCode,
      ...(conflict && { conflict }),
    });
    return response;
  }

  #publish(eventName: string, details: object = {}): void {
    const { correlationId } = this;
    // Later spreads win: details replace fields of the subject, as the final guid and name do in
    // `complete`, and nothing replaces the timestamp.
    this.#channels.publish(
      eventName,
      { ...this.#subject, ...details, timestamp: Date.now() },
      { correlationId, executionId: correlationId, metadata: { vaultId: this.#vaultId } },
    );
  }
}

function percentageOf({ deletedBlocks, totalBlocks }: DeletionProgress): number {
  // Nothing to delete counts as finished; 0 / 0 would give NaN.
  if (totalBlocks <= 0) return 100;
  // 1 of 3 gives 33, and 120 of 100 is held at 100. Rounding lets 199 of 200 show 100 already.
  return Math.min(Math.max(Math.round((deletedBlocks / totalBlocks) * 100), 0), 100);
}
