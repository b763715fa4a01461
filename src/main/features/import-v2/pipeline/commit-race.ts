const OPEN = 0;
const COMMITTED = 1;
const CANCELLED = 2;

/**
 * Settles whether the changes to a datastore were committed or cancelled first. The main part and the import's thread
 * share it, since the thread can't listen while it writes.
 */
export type CommitRace = Int32Array<SharedArrayBuffer>;

export function startCommitRace(): CommitRace {
  return new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));
}

/** Whether the import may commit. From then on nobody can cancel it. */
export function claimCommit(race: CommitRace): boolean {
  return Atomics.compareExchange(race, 0, OPEN, COMMITTED) !== CANCELLED;
}

/** Whether the import can still be cancelled. From then on it commits nothing. */
export function claimCancellation(race: CommitRace): boolean {
  return Atomics.compareExchange(race, 0, OPEN, CANCELLED) !== COMMITTED;
}
