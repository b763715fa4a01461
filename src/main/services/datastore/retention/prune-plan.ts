/** An event of a datastore, as far as its snapshot could go. */
export interface PruneLinkInput {
  readonly sequence: number;
  readonly isTip: boolean;
  readonly hasSnapshot: boolean;
  /** Whether its state is proven to follow from the later events, and nothing has happened since. */
  readonly freshlyVerified: boolean;
  readonly isRewindTarget: boolean;
  readonly reclaimBytes: number;
}

export interface PrunePlanOptions {
  /** Whether the datastore keeps no copies of what was imported. */
  readonly manifestOnly: boolean;
  /** Whether its snapshots may go all the same. */
  readonly manifestOnlyOptIn: boolean;
}

export interface PruneCandidate {
  readonly sequence: number;
  readonly reclaimBytes: number;
}

export interface PruneRefusal {
  readonly sequence: number;
  readonly reason: string;
}

export interface PrunePlan {
  readonly candidates: readonly PruneCandidate[];
  readonly refusals: readonly PruneRefusal[];
  readonly totalReclaimBytes: number;
}

/** Decides which snapshots may go. Every event lands in one of the lists, in the given order. */
export function evaluatePrunePlan(links: readonly PruneLinkInput[], options: PrunePlanOptions): PrunePlan {
  const newestSnapshot = findNewestSnapshot(links);
  const candidates: PruneCandidate[] = [];
  const refusals: PruneRefusal[] = [];
  for (const link of links) {
    const { sequence, reclaimBytes } = link;
    const reason = findRefusal(link, newestSnapshot, options);
    if (reason) refusals.push({ sequence, reason });
    else candidates.push({ sequence, reclaimBytes });
  }
  const totalReclaimBytes = candidates.reduce((total, candidate) => total + candidate.reclaimBytes, 0);
  return { candidates, refusals, totalReclaimBytes };
}

function findRefusal(
  link: PruneLinkInput,
  newestSnapshot: number | undefined,
  { manifestOnly, manifestOnlyOptIn }: PrunePlanOptions,
): string | undefined {
  if (link.isTip) return "tip";
  if (!link.hasSnapshot) return "no-snapshot";
  if (link.isRewindTarget) return "rewind-target";
  if (!link.freshlyVerified) return "not-freshly-verified";
  // The vault can be lost, and is then rebuilt from it.
  if (link.sequence === newestSnapshot) return "newest-snapshot";
  if (manifestOnly && !manifestOnlyOptIn) return "manifest-only-needs-optin";
  return undefined;
}

/** That of the tip, unless it is missing or empty. */
function findNewestSnapshot(links: readonly PruneLinkInput[]): number | undefined {
  const sequences = links.filter(({ reclaimBytes }) => reclaimBytes > 0).map(({ sequence }) => sequence);
  return sequences.length > 0 ? sequences.reduce((a, b) => Math.max(a, b)) : undefined;
}
