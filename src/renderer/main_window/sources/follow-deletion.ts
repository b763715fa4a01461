import { DatastoreEventType } from "../../../../shared/channels/datastore.ts";

export interface Deletions {
  /** How much of each source is gone, in per cent, by the source's GUID. */
  readonly running: ReadonlyMap<string, number>;
  /** The GUIDs of those that are gone, though lists may still have them. */
  readonly done: ReadonlySet<string>;
  /** The GUIDs of those that are deleted together, one after the other. */
  readonly queued: ReadonlySet<string>;
  /** How far those are. */
  readonly bulk: BulkProgress | null;
}

export interface BulkProgress {
  readonly completedCount: number;
  readonly totalCount: number;
  readonly currentName: string;
}

export const NO_DELETIONS: Deletions = { running: new Map(), done: new Set(), queued: new Set(), bulk: null };

interface Told extends Partial<BulkProgress> {
  readonly datastoreGuid?: string;
  readonly percentage?: number;
  /** Another deletion or an import works on the source: nothing has begun or ended. */
  readonly blocked?: true;
}

/** What is being deleted after an event of the main part. */
export function followDeletion(deletions: Deletions, eventType: string, data: unknown): Deletions {
  const told = data as Told;
  switch (eventType) {
    case DatastoreEventType.BULK_DELETE_PROGRESS: {
      const { completedCount = 0, totalCount = 0, currentName = "" } = told;
      return { ...deletions, bulk: { completedCount, totalCount, currentName } };
    }
    case DatastoreEventType.BULK_DELETE_COMPLETED:
    case DatastoreEventType.BULK_DELETE_FAILED:
      return { ...deletions, queued: NO_DELETIONS.queued, bulk: null };
  }
  const { datastoreGuid, percentage = 0, blocked } = told;
  if (!datastoreGuid || blocked) return deletions;
  const running = new Map(deletions.running);
  const goesOn =
    eventType === DatastoreEventType.DELETE_STARTED || eventType === DatastoreEventType.DELETE_PROGRESS;
  if (goesOn) running.set(datastoreGuid, percentage);
  else running.delete(datastoreGuid);
  const isDone = eventType === DatastoreEventType.DELETE_COMPLETED;
  return {
    ...deletions,
    running,
    done: isDone ? new Set([...deletions.done, datastoreGuid]) : deletions.done,
  };
}
