import type { StoredRewind } from "../retention/prune-link-inputs.ts";

/**
 * Follows a datastore's present state back to where it comes from, and tells the rewinds on this way, the newest first.
 * What lies between such a rewind and its target is undone. Rewinds that were themselves undone count no longer.
 */
export function traceReturns(rewinds: readonly StoredRewind[], tip: number): readonly StoredRewind[] {
  const bySequence = new Map(rewinds.map((rewind) => [rewind.eventSequence, rewind]));
  const returns: StoredRewind[] = [];
  for (let last = tip; last > 0; ) {
    const rewind = bySequence.get(last);
    if (!rewind || rewind.targetSequence >= last) last -= 1;
    else {
      returns.push(rewind);
      last = rewind.targetSequence;
    }
  }
  return returns;
}

export const isUndoneBy =
  (sequence: number) =>
  ({ eventSequence, targetSequence }: StoredRewind): boolean =>
    targetSequence < sequence && sequence < eventSequence;
