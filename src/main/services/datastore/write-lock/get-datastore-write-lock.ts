import { DatastoreWriteLock } from "./datastore-write-lock.ts";

const lock = new DatastoreWriteLock();

/**
 * All who change a project's datastore in this process take turns at the same lock. Whoever needs the vault's commit gate as
 * well takes that first.
 */
export function getDatastoreWriteLock(): DatastoreWriteLock {
  return lock;
}

/** By the datastore's row, not by its guid. */
export function datastoreWriteLockKey(datastoreId: number): string {
  return `datastore:${datastoreId}`;
}
