/*
 * Finishes tail prunes that were interrupted, one journal entry at a time. Unlike a plain prune,
 * an event here can lose two things, its snapshot and its data archive, and each has its own
 * durable marker. Each marker therefore decides on its own part alone, and the journal entry is
 * deleted once the decided parts are gone.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { hasDataArchivePrunedMarker } from "../../../features/import-v2/packages/data-archive-marker.ts";
import { reclaimDataArchive } from "../../../features/import-v2/packages/reclaim-data-archive.ts";
import type { PruneOutcome } from "../packages/datastore-open-pipeline.ts";
import {
  deleteTailPruneJournal,
  readPendingTailPruneMarkers,
  recoverEach,
  type TailPrunePendingMarker,
} from "./prune-journal.ts";
import { isPrunedMarkerDurable } from "./pruned-marker.ts";
import { unlinkSnapshot } from "./unlink-snapshot.ts";

/**
 * The two durability checks are kept apart because a crash can fall between the two markers, so
 * one may exist without the other.
 */
export interface TailPruneRecoveryDeps {
  readPendingMarkers(datastoreDir: string): Promise<readonly TailPrunePendingMarker[]>;
  isSnapshotPrunedDurable(datastoreDir: string, sequence: number): Promise<boolean>;
  isDataArchivePrunedDurable(datastoreDir: string, sequence: number): Promise<boolean>;
  unlinkSnapshot(datastoreDir: string, sequence: number): Promise<void>;
  reclaimDataArchive(datastoreDir: string, sequence: number): Promise<void>;
  deletePendingMarker(datastoreDir: string, sequence: number): Promise<void>;
  readonly logger: NamedLogger;
}

const DEFAULT_DEPS: TailPruneRecoveryDeps = {
  readPendingMarkers: readPendingTailPruneMarkers,
  isSnapshotPrunedDurable: isPrunedMarkerDurable,
  isDataArchivePrunedDurable: hasDataArchivePrunedMarker,
  unlinkSnapshot,
  reclaimDataArchive,
  deletePendingMarker: deleteTailPruneJournal,
  logger: OTelLoggerFactory.getLogger("kestrune.datastore.prune"),
};

/** Ends what a crash has interrupted while the events that a rewind had undone were given up. */
export async function reconcilePendingTailPrunes(
  datastoreDir: string,
  deps: TailPruneRecoveryDeps = DEFAULT_DEPS,
): Promise<PruneOutcome[]> {
  const { logger } = deps;
  const markers = await deps.readPendingMarkers(datastoreDir);
  if (markers.length === 0) return [];
  const eventSequences = markers.map(({ eventSequence }) => eventSequence);
  logger.info("Reconciling pending tail prunes", { datastoreDir, count: markers.length, eventSequences });
  const failure = "Tail-prune recovery failed — journal marker preserved for retry";
  return recoverEach(markers, failure, async ({ eventSequence }) => {
    // Both markers are read before the first removal, so the decision rests on what the crash left
    // and not on what this recovery does.
    const snapshotDurable = await deps.isSnapshotPrunedDurable(datastoreDir, eventSequence);
    const dataDurable = await deps.isDataArchivePrunedDurable(datastoreDir, eventSequence);
    if (snapshotDurable) await deps.unlinkSnapshot(datastoreDir, eventSequence);
    if (dataDurable) await deps.reclaimDataArchive(datastoreDir, eventSequence);
    // Comes after both removals. If either throws, the entry remains and names the event for a
    // later run.
    await deps.deletePendingMarker(datastoreDir, eventSequence);
    // One marker is enough to count as rolled forward. With snapshotDurable true and dataDurable
    // false, the snapshot is unlinked, the data archive stays as it is, and the answer is still
    // "rolled-forward"; the log details tell which part it was.
    if (snapshotDurable || dataDurable) {
      const details = { eventSequence, snapshotDurable, dataDurable };
      logger.info("Rolled forward interrupted tail prune", details);
      return "rolled-forward";
    }
    logger.info("Abandoned uncommitted tail prune (blocks.csv + data/ intact)", { eventSequence });
    return "abandoned";
  });
}
