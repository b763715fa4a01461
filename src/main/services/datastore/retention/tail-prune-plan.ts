import { NO_REWIND } from "../../../../../shared/channels/datastore.ts";
import { hasDataArchivePrunedMarker } from "../../../features/import-v2/packages/data-archive-marker.ts";
import {
  getDataArchiveBytes,
  hasDataArchive,
} from "../../../features/import-v2/packages/reclaim-data-archive.ts";
import type { ArchivePolicy } from "../../../features/import-v2/pipeline/v2-plugin-registry.ts";
import { findCountingCopies } from "./find-counting-copies.ts";
import { findSpareCopies } from "./find-spare-copies.ts";
import {
  assembleOrphanedTailPlanInput,
  type OrphanedTailPlan,
  planOrphanedTailPrune,
} from "./orphaned-tail-plan.ts";
import { buildPruneLinkInputs, measureSnapshot, type PrunedDatastore } from "./prune-link-inputs.ts";
import { evaluatePrunePlan } from "./prune-plan.ts";
import type { PreviewTailPruneResponse } from "./retention-records.ts";

export interface TailPruneDecision {
  readonly sequence: number;
  readonly pruneSnapshot: boolean;
  readonly reclaimDataArchive: boolean;
}

export interface TailPrunePlan {
  readonly prunable: boolean;
  readonly refusal: string | null;
  readonly plan: OrphanedTailPlan;
  readonly decisions: readonly TailPruneDecision[];
  readonly manifestOnly: boolean;
  readonly needsManifestOnlyOptIn: boolean;
}

export interface TailPruneRequest extends PrunedDatastore {
  readonly archivePolicy: ArchivePolicy;
  /** The rewind that the user has seen and means, or `NO_REWIND`. */
  readonly requestedRewindTipSequence: number;
  readonly manifestOnlyOptIn: boolean;
  readonly rewindDurable: boolean;
}

/**
 * Decides what of the events that a rewind has undone may go, or, without a rewind, of the older copies of the source.
 * Only reads; to be called in a thread.
 */
export async function buildTailPrunePlan(request: TailPruneRequest): Promise<TailPrunePlan> {
  const { archivePolicy, datastoreDir, manifestOnlyOptIn, requestedRewindTipSequence } = request;
  const plan = planOrphanedTailPrune(await assembleOrphanedTailPlanInput(request));
  if (requestedRewindTipSequence === NO_REWIND) return planOlderCopies(request, plan);
  const manifestOnly = archivePolicy === "manifest-only";
  const policy = { manifestOnly, needsManifestOnlyOptIn: manifestOnly && !manifestOnlyOptIn };
  const refuse = (refusal: string | null) => ({ prunable: false, refusal, plan, decisions: [], ...policy });
  if (!plan.prunable) return refuse(plan.refusal);
  if (plan.rewindTipSequence !== requestedRewindTipSequence) return refuse("rewind-changed");

  const links = await buildPruneLinkInputs(request);
  const { candidates } = evaluatePrunePlan(links, { manifestOnly, manifestOnlyOptIn });
  // What was undone may have what the source has now, and no other copy.
  const counting = await findCountingCopies(request);
  const isLast = !counting || counting.lastGone !== undefined;
  const isArchiveAllowed = archivePolicy === "full" || (manifestOnly && manifestOnlyOptIn);
  const decisions = buildTailPruneDecisions({
    tailSequences: plan.tailSequences,
    prunableSnapshotSequences: new Set(candidates.map(({ sequence }) => sequence)),
    reclaimDataArchiveAllowed: isArchiveAllowed && !isLast,
    alreadyDataReclaimed: await findReclaimed(datastoreDir, plan.tailSequences),
  });
  return { prunable: true, refusal: null, plan, decisions, ...policy };
}

/** What a rewind has undone is offered by itself. */
async function planOlderCopies(
  { archivePolicy, rewindDurable, ...datastore }: TailPruneRequest,
  { tailSequences: undone }: OrphanedTailPlan,
): Promise<TailPrunePlan> {
  const spare = archivePolicy === "full" && rewindDurable ? await findSpareCopies(datastore) : [];
  const tailSequences = spare.filter((sequence) => !undone.includes(sequence));
  return {
    prunable: rewindDurable,
    refusal: rewindDurable ? null : "rewind-not-durable",
    plan: {
      prunable: rewindDurable,
      refusal: null,
      tailSequences,
      rewindTipSequence: NO_REWIND,
      targetSequence: null,
      sourceTipSequence: null,
    },
    decisions: tailSequences.map((sequence) => ({
      sequence,
      pruneSnapshot: false,
      reclaimDataArchive: true,
    })),
    manifestOnly: archivePolicy === "manifest-only",
    needsManifestOnlyOptIn: false,
  };
}

/** Events of which everything stays are left out. */
export function buildTailPruneDecisions({
  tailSequences,
  prunableSnapshotSequences,
  reclaimDataArchiveAllowed,
  alreadyDataReclaimed,
}: {
  readonly tailSequences: readonly number[];
  readonly prunableSnapshotSequences: ReadonlySet<number>;
  readonly reclaimDataArchiveAllowed: boolean;
  readonly alreadyDataReclaimed: ReadonlySet<number>;
}): TailPruneDecision[] {
  return tailSequences
    .map((sequence) => ({
      sequence,
      pruneSnapshot: prunableSnapshotSequences.has(sequence),
      reclaimDataArchive: reclaimDataArchiveAllowed && !alreadyDataReclaimed.has(sequence),
    }))
    .filter(({ pruneSnapshot, reclaimDataArchive }) => pruneSnapshot || reclaimDataArchive);
}

/** Tells the user what would go. */
export async function previewTailPrunePlan(request: TailPruneRequest): Promise<PreviewTailPruneResponse> {
  const preview = await buildTailPrunePlan(request);
  const { decisions, manifestOnly, needsManifestOnlyOptIn, plan, prunable, refusal } = preview;
  const { rewindTipSequence, sourceTipSequence, targetSequence } = plan;
  const events = await measureDecisions(request.datastoreDir, decisions);
  const totalReclaimBytes = sumOf(events);
  let manifestOnlyGatedBytes = 0;
  if (prunable && needsManifestOnlyOptIn) {
    const { decisions: gated } = await buildTailPrunePlan({ ...request, manifestOnlyOptIn: true });
    const gatedBytes = sumOf(await measureDecisions(request.datastoreDir, gated));
    manifestOnlyGatedBytes = Math.max(gatedBytes - totalReclaimBytes, 0);
  }
  return {
    prunable,
    refusal,
    rewindTipSequence,
    targetSequence,
    sourceTipSequence,
    events,
    totalReclaimBytes,
    manifestOnly,
    needsManifestOnlyOptIn,
    manifestOnlyGatedBytes,
  };
}

async function findReclaimed(datastoreDir: string, sequences: readonly number[]): Promise<Set<number>> {
  const reclaimed = new Set<number>();
  for (const sequence of sequences) {
    if (await hasDataArchive(datastoreDir, sequence)) continue;
    if (await hasDataArchivePrunedMarker(datastoreDir, sequence)) reclaimed.add(sequence);
  }
  return reclaimed;
}

async function measureDecisions(
  datastoreDir: string,
  decisions: readonly TailPruneDecision[],
): Promise<PreviewTailPruneResponse["events"]> {
  const events: PreviewTailPruneResponse["events"] = [];
  for (const decision of decisions) {
    const { pruneSnapshot, reclaimDataArchive, sequence } = decision;
    events.push({
      ...decision,
      snapshotBytes: pruneSnapshot ? ((await measureSnapshot(datastoreDir, sequence)) ?? 0) : 0,
      dataArchiveBytes: reclaimDataArchive ? await getDataArchiveBytes(datastoreDir, sequence) : 0,
    });
  }
  return events;
}

function sumOf(events: PreviewTailPruneResponse["events"]): number {
  return events.reduce(
    (total, { snapshotBytes, dataArchiveBytes }) => total + snapshotBytes + dataArchiveBytes,
    0,
  );
}
