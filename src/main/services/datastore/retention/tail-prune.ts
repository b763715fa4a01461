import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { writeDataArchivePrunedMarker } from "../../../features/import-v2/packages/data-archive-marker.ts";
import {
  getDataArchiveBytes,
  reclaimDataArchive,
} from "../../../features/import-v2/packages/reclaim-data-archive.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { readKeptManifest } from "./list-imports-behind.ts";
import { type OrphanedTailPlanInput, planOrphanedTailPrune } from "./orphaned-tail-plan.ts";
import { deleteTailPruneJournal, writeTailPruneJournal } from "./prune-journal.ts";
import { measureSnapshot } from "./prune-link-inputs.ts";
import { readVerificationFields, writePrunedMarker } from "./pruned-marker.ts";
import { revalidateSpan } from "./revalidate-span.ts";
import type { TailPruneDecision } from "./tail-prune-plan.ts";
import { unlinkSnapshot } from "./unlink-snapshot.ts";

/** What one run works with, all of it about the same rewind. */
export interface TailPruneDeps {
  readonly logger: NamedLogger;
  readonly datastoreDir: string;
  readonly rewindTipSequence: number;
  readonly decisions: readonly TailPruneDecision[];
  now(): number;
  /** Only where there can be thousands of events: a rewind becomes permanent as a whole. */
  isStopped?(): boolean;
  revalidate(decision: TailPruneDecision): Promise<boolean>;
  writeJournal(sequence: number): Promise<void>;
  deleteJournal(sequence: number): Promise<void>;
  snapshotReclaimBytes(sequence: number): Promise<number>;
  writeSnapshotMarker(sequence: number, bytes: number, at: number): Promise<void>;
  unlinkSnapshot(sequence: number): Promise<void>;
  dataArchiveBytes(sequence: number): Promise<number>;
  writeDataArchiveMarker(sequence: number, bytes: number, at: number): Promise<void>;
  reclaimDataArchive(sequence: number): Promise<void>;
}

export interface TailPruneTarget
  extends Pick<TailPruneDeps, "datastoreDir" | "decisions" | "logger" | "rewindTipSequence"> {
  /** What the vault and the folder tell at that moment. */
  reassemblePlanInput(): Promise<OrphanedTailPlanInput>;
}

export interface TailPruneEventOutcome {
  readonly sequence: number;
  readonly snapshotPruned: boolean;
  readonly dataArchivePruned: boolean;
  readonly reclaimedBytes: number;
  /** Why the event was left as it is. */
  readonly skipped?: string;
  readonly error?: string;
}

export interface TailPruneRunResult {
  readonly events: readonly TailPruneEventOutcome[];
  readonly totalReclaimedBytes: number;
}

export function createTailPruneDeps({ reassemblePlanInput, ...target }: TailPruneTarget): TailPruneDeps {
  const { datastoreDir, rewindTipSequence } = target;
  return {
    ...target,
    now: Date.now,
    async revalidate({ sequence, pruneSnapshot }) {
      const { prunable, tailSequences } = planOrphanedTailPrune(await reassemblePlanInput());
      if (!prunable || !tailSequences.includes(sequence)) return false;
      return !pruneSnapshot || (await revalidateSpan(datastoreDir, sequence)).ok;
    },
    writeJournal: (sequence) => writeTailPruneJournal(datastoreDir, sequence, rewindTipSequence),
    deleteJournal: (sequence) => deleteTailPruneJournal(datastoreDir, sequence),
    snapshotReclaimBytes: async (sequence) => (await measureSnapshot(datastoreDir, sequence)) ?? 0,
    async writeSnapshotMarker(sequence, reclaimedBytes, prunedAt) {
      const fields = await readVerificationFields(datastoreDir, sequence);
      if (!fields) {
        throw new Error(
          `Cannot record prune marker for event ${sequence}: no verification fields. Refusing to prune the snapshot.`,
        );
      }
      await writePrunedMarker(datastoreDir, sequence, { prunedAt, ...fields, reclaimedBytes });
    },
    unlinkSnapshot: (sequence) => unlinkSnapshot(datastoreDir, sequence),
    dataArchiveBytes: (sequence) => getDataArchiveBytes(datastoreDir, sequence),
    async writeDataArchiveMarker(sequence, reclaimedBytes, prunedAt) {
      const { archive } = (await readKeptManifest(datastoreDir, sequence)) ?? {};
      await writeDataArchivePrunedMarker(datastoreDir, sequence, {
        prunedAt,
        reclaimedBytes,
        rewindTipSequence,
        ...(archive && { archive: { ...archive, entries: undefined } }),
      });
    },
    reclaimDataArchive: (sequence) => reclaimDataArchive(datastoreDir, sequence),
  };
}

/**
 * Gives up, event by event, what was decided about. Never fails; what is interrupted is ended later. To be called in a
 * thread.
 */
export async function runTailPrune(deps: TailPruneDeps): Promise<TailPruneRunResult> {
  const events: TailPruneEventOutcome[] = [];
  for (const decision of deps.decisions) {
    if (deps.isStopped?.()) break;
    const skipped = await findObjection(deps, decision);
    events.push(
      skipped === undefined ? await reclaimEvent(deps, decision) : { ...nothingReclaimed(decision), skipped },
    );
  }
  const totalReclaimedBytes = events.reduce((total, { reclaimedBytes }) => total + reclaimedBytes, 0);
  return { events, totalReclaimedBytes };
}

async function findObjection(deps: TailPruneDeps, decision: TailPruneDecision): Promise<string | undefined> {
  const { logger } = deps;
  const { sequence } = decision;
  try {
    if (await deps.revalidate(decision)) return undefined;
    logger.info("Tail-prune revalidation refused — skipping event", { sequence });
    return "revalidation-refused";
  } catch (caught) {
    const error = messageOf(caught);
    logger.warn("Tail-prune revalidation threw — skipping event fail-closed", { sequence, error });
    return error;
  }
}

async function reclaimEvent(
  deps: TailPruneDeps,
  decision: TailPruneDecision,
): Promise<TailPruneEventOutcome> {
  const { sequence, pruneSnapshot, reclaimDataArchive } = decision;
  try {
    await deps.writeJournal(sequence);
    const at = deps.now();
    let reclaimedBytes = 0;
    if (pruneSnapshot) {
      const bytes = await deps.snapshotReclaimBytes(sequence);
      await deps.writeSnapshotMarker(sequence, bytes, at);
      await deps.unlinkSnapshot(sequence);
      reclaimedBytes += bytes;
    }
    if (reclaimDataArchive) {
      const bytes = await deps.dataArchiveBytes(sequence);
      await deps.writeDataArchiveMarker(sequence, bytes, at);
      await deps.reclaimDataArchive(sequence);
      reclaimedBytes += bytes;
    }
    await deps.deleteJournal(sequence);
    return { sequence, snapshotPruned: pruneSnapshot, dataArchivePruned: reclaimDataArchive, reclaimedBytes };
  } catch (caught) {
    const error = messageOf(caught);
    const details = { sequence, error };
    deps.logger.warn("Tail-prune event reclaim failed — journal preserved for recovery", details);
    return { ...nothingReclaimed(decision), error };
  }
}

function nothingReclaimed({ sequence }: TailPruneDecision): TailPruneEventOutcome {
  return { sequence, snapshotPruned: false, dataArchivePruned: false, reclaimedBytes: 0 };
}
