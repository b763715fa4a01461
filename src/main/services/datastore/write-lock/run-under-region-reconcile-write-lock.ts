import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type { DatastoreWriteLock } from "./datastore-write-lock.ts";
import { datastoreWriteLockKey, getDatastoreWriteLock } from "./get-datastore-write-lock.ts";

export interface RegionReconcileRequest {
  readonly regionScope?: ImportInput["regionScope"] | undefined;
  /** The datastore's row. */
  readonly datastoreId?: number | undefined;
  readonly lock?: DatastoreWriteLock;
}

/** An import that changes only a part of a datastore must not meet the user who writes in another part of it. */
export async function runUnderRegionReconcileWriteLock<Result>(
  { regionScope, datastoreId, lock = getDatastoreWriteLock() }: RegionReconcileRequest,
  work: () => Promise<Result>,
): Promise<Result> {
  if (!regionScope) return work();
  if (datastoreId === undefined || !Number.isFinite(datastoreId)) {
    throw new Error(
      `runUnderRegionReconcileWriteLock: a region-scoped reconcile requires a numeric datastoreId to acquire the editor write lock; refusing to run unlocked (regionScope.rootId=${regionScope.rootId}).`,
    );
  }
  return lock.run(datastoreWriteLockKey(datastoreId), work);
}
