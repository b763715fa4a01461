/*
 * Goes through the journal entries that interrupted prunes left in a datastore and brings each to
 * an end. The durable pruned marker decides the direction: with it the snapshot is removed,
 * without it the snapshot stays and the prune counts as abandoned. In both cases the journal entry
 * goes last. The file operations come in through the deps, so the order of steps can be exercised
 * without a disk.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { PruneOutcome } from "../packages/datastore-open-pipeline.ts";
import {
  deletePruneJournal,
  type PrunePendingMarker,
  readPendingPruneMarkers,
  recoverEach,
} from "./prune-journal.ts";
import { isPrunedMarkerDurable } from "./pruned-marker.ts";
import { unlinkSnapshot } from "./unlink-snapshot.ts";

export interface PruneRecoveryDeps {
  readPendingMarkers(datastoreDir: string): Promise<readonly PrunePendingMarker[]>;
  isPrunedMarkerDurable(datastoreDir: string, sequence: number): Promise<boolean>;
  unlinkSnapshot(datastoreDir: string, sequence: number): Promise<void>;
  deletePendingMarker(datastoreDir: string, sequence: number): Promise<void>;
  readonly logger: NamedLogger;
}

const DEFAULT_DEPS: PruneRecoveryDeps = {
  readPendingMarkers: readPendingPruneMarkers,
  isPrunedMarkerDurable,
  unlinkSnapshot,
  deletePendingMarker: deletePruneJournal,
  logger: OTelLoggerFactory.getLogger("kestrune.datastore.prune"),
};

/** Ends the removals of snapshots that a crash has interrupted. Those that had not been decided yet are taken back. */
export async function reconcilePendingPrunes(
  datastoreDir: string,
  deps: PruneRecoveryDeps = DEFAULT_DEPS,
): Promise<PruneOutcome[]> {
  const { deletePendingMarker, logger } = deps;
  const markers = await deps.readPendingMarkers(datastoreDir);
  if (markers.length === 0) return [];
  const eventSequences = markers.map(({ eventSequence }) => eventSequence);
  logger.info("Reconciling pending prunes", { datastoreDir, count: markers.length, eventSequences });
  const failure = "Prune recovery failed — journal marker preserved for retry";
  return recoverEach(markers, failure, async ({ eventSequence }) => {
    // The marker has to be asked for before anything is unlinked. Without it, the snapshot may be
    // the only record of that state, so it must not be touched.
    const isDecided = await deps.isPrunedMarkerDurable(datastoreDir, eventSequence);
    if (isDecided) await deps.unlinkSnapshot(datastoreDir, eventSequence);
    // Must stay after the unlinking. If that throws, this line is not reached and the entry is
    // still there for another attempt; deleted earlier, a left-over snapshot would have nothing
    // pointing to it.
    await deletePendingMarker(datastoreDir, eventSequence);
    if (isDecided) logger.info("Rolled forward interrupted prune", { eventSequence });
    else logger.info("Abandoned uncommitted prune (snapshot intact)", { eventSequence });
    return isDecided ? "rolled-forward" : "abandoned";
  });
}
