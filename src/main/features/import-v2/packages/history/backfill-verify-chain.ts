/*
 * Checks whether the older snapshots of a datastore can be told from its later events. The listed
 * rows become links, the highest sequence becomes the tip, and the other links are judged from
 * newest to oldest over one shared `ChainWalk`. A link is settled by pruning, a verdict that still
 * holds or a noted failure where possible, and only otherwise by rebuilding its state. The
 * outcomes are then put in order and summed up.
 */
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { RECOMMENDED_BATCH_SIZE } from "../../../../libs/pages.ts";
import { type ChainOfDatastore, ChainWalk } from "./chain-walk.ts";
import type { HistoryPage, HistoryRow } from "./history-row.ts";
import { KnownFailures } from "./known-failures.ts";
import type { LinkVerification, Verdict } from "./verification-marker.ts";

export interface ChainLink {
  readonly sequence: number;
  readonly isInitial: boolean;
  readonly hasPackage: boolean;
  readonly eventType: HistoryRow["eventType"];
  readonly verified: boolean;
  /**
   * Whether the stored verdict still holds; with `onlyUnverified` such a link is skipped.
   */
  readonly verdictFresh: boolean;
}

export interface ChainLinkResult extends Pick<ChainLink, "sequence" | "isInitial" | "hasPackage"> {
  readonly verdict: Verdict | null;
  readonly verified: boolean;
  /** Whether the snapshot may go. */
  readonly prunableEligible: boolean;
  readonly pruned?: true;
  readonly error?: string;
}

/**
 * Counts results, not links: an event that was skipped is in none of the numbers. `scanned` is
 * `verified` plus `failed`, while the other counts overlap with these. A pruned event that still
 * holds counts in `verified`, `v2Count` and `prunedCount`.
 */
export interface ChainVerifySummary {
  readonly scanned: number;
  readonly verified: number;
  readonly v2Count: number;
  readonly legacyCount: number;
  readonly failed: number;
  readonly prunableCount: number;
  readonly prunedCount: number;
}

export interface ChainVerifyReport {
  readonly datastoreGuid: string;
  /**
   * Null when no listed row has a sequence.
   */
  readonly tip: number | null;
  /** The oldest event comes first. */
  readonly results: readonly ChainLinkResult[];
  readonly summary: ChainVerifySummary;
}

export interface ChainVerifyOptions extends ChainOfDatastore {
  /** Leaves out what was verified since the newest event. */
  readonly onlyUnverified?: boolean;
}

type ListedRow = Pick<
  HistoryRow,
  "eventSequence" | "eventType" | "hasPackage" | "previousSequence" | "verdictFresh" | "verified"
>;

export interface ChainVerifyDeps {
  readonly listChain: (
    cursor?: string,
  ) => Pick<HistoryPage, "hasMore" | "nextCursor"> & { readonly rows: readonly ListedRow[] };
  readonly logger: NamedLogger;
  /**
   * Takes the place of the walk over the diffs when given.
   */
  readonly verifyLink?: (sequence: number) => Promise<LinkVerification>;
  /** Whether the event's snapshot was removed because the later events tell the same. */
  readonly isPruned?: (sequence: number) => Promise<boolean>;
  /** Whether they still do. */
  readonly revalidatePrunedSpan?: (sequence: number) => Promise<boolean>;
}

type Outcome = Omit<ChainLinkResult, "sequence" | "isInitial" | "hasPackage">;

/**
 * Spread into each failed outcome, so that a failure never carries a verdict or frees a snapshot.
 */
const FAILED = { verdict: null, verified: false, prunableEligible: false } as const;

/** Verifies all events of a datastore but the newest. An event that can't be verified costs only itself. */
export async function backfillVerifyChain(
  options: ChainVerifyOptions,
  deps: ChainVerifyDeps,
): Promise<ChainVerifyReport> {
  const { datastoreGuid, onlyUnverified = false, pageSize = RECOMMENDED_BATCH_SIZE } = options;
  const links = collectChain(deps.listChain);
  // Taken by value, so the order of the listing doesn't matter. `Math.max` of nothing would be
  // `-Infinity`, hence the check.
  const tip = links.length > 0 ? Math.max(...links.map(({ sequence }) => sequence)) : null;
  const sequencedCount = links.length;
  const details = { datastoreGuid, tip, sequencedCount, onlyUnverified, pageSize };
  deps.logger.info("Backfill-verify chain start", details);
  const results: ChainLinkResult[] = [];
  if (tip !== null) results.push(...(await verifyLinks(links, tip, options, deps)));
  const summary = summarize(results);
  deps.logger.info("Backfill-verify chain complete", { datastoreGuid, tip, ...summary });
  return { datastoreGuid, tip, results, summary };
}

async function verifyLinks(
  links: readonly ChainLink[],
  tip: number,
  options: ChainVerifyOptions,
  deps: ChainVerifyDeps,
): Promise<ChainLinkResult[]> {
  const walk = new ChainWalk(options, tip);
  const failures = new KnownFailures(options, tip);
  const results: ChainLinkResult[] = [];
  try {
    // Each state is rebuilt from the one after it.
    const candidates = links.filter(({ sequence, eventType }) => sequence !== tip && eventType !== "rewind");
    // With events 1 to 4 the tip is 4 and the walk goes 3, 2, 1; `unshift` below turns the results
    // back into 1, 2, 3. Another order would ask the walk for a state newer than the one it has
    // reached.
    for (const link of candidates.toSorted((one, other) => other.sequence - one.sequence)) {
      const verifyLink = (sequence: number) => walk.verify(sequence);
      // `deps` is spread last, so that a caller's own `verifyLink` replaces the one of the walk.
      const outcome = await judge(link, options, { verifyLink, failures, ...deps });
      const { sequence, isInitial, hasPackage } = link;
      if (outcome) results.unshift({ sequence, isInitial, hasPackage, ...outcome });
    }
    // A cancelled run throws before it gets here and skips this save.
    failures.save();
    return results;
  } finally {
    await walk.close();
  }
}

function collectChain(listChain: ChainVerifyDeps["listChain"]): ChainLink[] {
  const links: ChainLink[] = [];
  let cursor: string | undefined;
  do {
    const page = listChain(cursor);
    for (const { eventSequence: sequence, previousSequence, ...row } of page.rows) {
      // Rows without a sequence have no place in the chain. A link is initial when its row names
      // no predecessor.
      if (sequence !== null) links.push({ ...row, sequence, isInitial: previousSequence === null });
    }
    // A page without a cursor ends the loop even if it claims that there is more.
    cursor = page.hasMore ? page.nextCursor : undefined;
  } while (cursor !== undefined);
  return links;
}

/** Nothing for an event whose verdict still holds. */
async function judge(
  { sequence, verdictFresh }: ChainLink,
  { datastoreGuid, onlyUnverified, signal }: ChainVerifyOptions,
  deps: ChainVerifyDeps &
    Required<Pick<ChainVerifyDeps, "verifyLink">> & { readonly failures: KnownFailures },
): Promise<Outcome | undefined> {
  const { failures, isPruned, logger, verifyLink } = deps;
  const link = { datastoreGuid, sequence };
  try {
    // Comes before the check for a fresh verdict, so a pruned event is validated again in each
    // run; it has no snapshot left to compare. The inner `await` lets the `catch` below handle a
    // failure.
    if (await isPruned?.(sequence)) return await judgePruned(link, deps);
    if (onlyUnverified && verdictFresh) return undefined;
    // A full run ignores noted failures and tries these links again.
    const knownFailure = onlyUnverified ? failures.get(sequence) : undefined;
    if (knownFailure !== undefined) return { ...FAILED, error: knownFailure };
    const { verdict, match } = await verifyLink(sequence);
    // A match of the weaker kind counts as verified, but its snapshot has to stay.
    if (match) return { verdict, verified: true, prunableEligible: verdict === "v2-invertibility" };
    const error = "v2 reconstruction mismatch — snapshot not byte-equal";
    logger.warn(`${error} (treated as failure)`, link);
    failures.add(sequence, error);
    return { ...FAILED, error };
  } catch (error) {
    // Cancellation has to end the whole run. Without this line it would be noted as a failure of
    // this link, and the loop would go on.
    signal?.throwIfAborted();
    const message = messageOf(error);
    failures.add(sequence, message, error);
    logger.warn("Link verification failed (fail-soft — datastore continues)", { ...link, error: message });
    return { ...FAILED, error: message };
  }
}

async function judgePruned(
  link: { readonly datastoreGuid: string; readonly sequence: number },
  { logger, revalidatePrunedSpan }: ChainVerifyDeps,
): Promise<Outcome> {
  // Without a function to ask, the answer is `undefined` and the event counts as sound; only a
  // `false` fails it.
  if ((await revalidatePrunedSpan?.(link.sequence)) ?? true) {
    logger.info("Skipping verify of pruned link (snapshot intentionally removed)", link);
    return { verdict: "v2-invertibility", verified: true, prunableEligible: false, pruned: true };
  }
  logger.warn("Pruned link surviving span re-validation FAILED — state(N) no longer reconstructible", link);
  // Not added to the known failures, since a pruned event is asked about anew each time.
  return { ...FAILED, pruned: true, error: "pruned link surviving span drifted — no longer reconstructible" };
}

function summarize(results: readonly ChainLinkResult[]): ChainVerifySummary {
  const count = (isCounted: (result: ChainLinkResult) => boolean) => results.filter(isCounted).length;
  return {
    scanned: results.length,
    verified: count(({ verified }) => verified),
    v2Count: count(({ verdict }) => verdict === "v2-invertibility"),
    legacyCount: count(({ verdict }) => verdict === "legacy-consistency"),
    failed: count(({ verified }) => !verified),
    prunableCount: count(({ prunableEligible }) => prunableEligible),
    prunedCount: count(({ pruned }) => pruned === true),
  };
}
