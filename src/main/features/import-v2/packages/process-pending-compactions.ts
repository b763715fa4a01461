/*
 * Finds the compaction markers of a datastore whose events are committed and runs each of those
 * compactions again. A marker is the memory between calls: it is deleted only after the compaction
 * reports itself complete and leftover drafts are gone, so whatever stops earlier leaves it to be
 * found the next time. The failure of a single compaction becomes an outcome in the returned list,
 * while an error in reading the markers reaches the caller.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { compactPredecessors } from "./compaction.ts";
import { type CompactionMarker, deleteCompactionMarker, readCompactionMarkers } from "./compaction-marker.ts";
import { eventResourcesFolder } from "./event-folders.ts";
import { isCommittedEvent } from "./is-committed-event.ts";
import { removeDrafts } from "./remove-drafts.ts";

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.compaction.detect");

export interface PendingCompactionOutcome {
  readonly eventSequence: number;
  readonly outcome: "completed" | "failed";
  /**
   * Set for failed outcomes only: what the compaction reported, or the one message of what was
   * thrown.
   */
  readonly errors?: readonly string[];
}

/** Ends the compactions that were interrupted or have failed. A failed one is tried again the next time. */
export async function processPendingCompactions(datastoreDir: string): Promise<PendingCompactionOutcome[]> {
  const markers = await readDueMarkers(datastoreDir);
  if (markers.length === 0) return [];
  const eventSequences = markers.map(({ eventSequence }) => eventSequence);
  log.info("Detected pending compaction markers", { datastoreDir, count: markers.length, eventSequences });
  const outcomes: PendingCompactionOutcome[] = [];
  // Awaited in turn, because markers may name the same event folders. Run side by side, one retry
  // could remove the manifest draft that another is still writing.
  for (const marker of markers) outcomes.push(await retryCompaction(datastoreDir, marker));
  return outcomes;
}

/** An import that has not committed its event yet may still take it back, and its copies of the files with it. */
async function readDueMarkers(datastoreDir: string): Promise<CompactionMarker[]> {
  const due: CompactionMarker[] = [];
  for (const marker of await readCompactionMarkers(datastoreDir)) {
    if (await isCommittedEvent(datastoreDir, marker.eventSequence)) due.push(marker);
  }
  return due;
}

async function retryCompaction(
  datastoreDir: string,
  compactionMarker: CompactionMarker,
): Promise<PendingCompactionOutcome> {
  const { eventSequence } = compactionMarker;
  try {
    const { complete, errors } = await compactPredecessors({ datastoreDir, compactionMarker });
    if (!complete) {
      const attributes = { eventSequence, errors };
      log.warn("Pending compaction retry failed — marker preserved for next attempt", attributes);
      return { eventSequence, outcome: "failed", errors };
    }
    await removeManifestDrafts(datastoreDir, compactionMarker);
    // Has to come after the drafts are removed: if that step throws, the marker is still there and
    // the whole retry is repeated.
    await deleteCompactionMarker(datastoreDir, eventSequence);
    log.info("Pending compaction retry succeeded", { eventSequence });
    return { eventSequence, outcome: "completed" };
  } catch (error) {
    const message = messageOf(error);
    const attributes = { eventSequence, error: message };
    log.warn("Pending compaction retry threw — marker preserved for next attempt", attributes);
    return { eventSequence, outcome: "failed", errors: [message] };
  }
}

/** The pass that was interrupted may have been rewriting one of these manifests. */
async function removeManifestDrafts(
  datastoreDir: string,
  { predecessorEventSequence, resurrectEntries }: CompactionMarker,
): Promise<void> {
  const sources = resurrectEntries.map(({ sourceEventSequence }) => sourceEventSequence);
  // The set visits each folder once: predecessor 7 with sources 3, 7 and 3 gives 7 and 3.
  for (const sequence of new Set([predecessorEventSequence, ...sources])) {
    await removeDrafts(eventResourcesFolder(datastoreDir, sequence));
  }
}
