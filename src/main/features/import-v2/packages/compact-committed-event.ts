import { messageOf } from "../../../libs/message-of.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { compactPredecessors } from "./compaction.ts";
import {
  type CompactionMarker,
  countPendingCompactionMarkers,
  deleteCompactionMarker,
  readCompactionMarkers,
} from "./compaction-marker.ts";
import { FaultInjectedError } from "./fault-injector.ts";
import { updateHealthSidecar } from "./health-sidecar.ts";

export interface CommittedEvent {
  readonly context: Pick<PipelineContext, "importId" | "logger">;
  readonly datastoreDir: string;
  readonly datastoreGuid: string;
  readonly newEventSequence: number;
}

/**
 * Removes from earlier events the files that a new one has taken over. To be called when the event's package is
 * committed, while the caller still holds the writer lock: a rollback would remove the only copies left. A failure is
 * logged, and made up for when the datastore is next opened.
 */
export async function compactCommittedEvent({ context, ...event }: CommittedEvent): Promise<void> {
  const { datastoreDir, datastoreGuid, newEventSequence } = event;
  // Interrupted imports have left markers too. Under the lock, nobody takes their events back any more.
  const markers = await readCompactionMarkers(datastoreDir);
  if (markers.length === 0) return;
  const errors: string[] = [];
  for (const marker of markers) errors.push(...(await compact(datastoreDir, marker)));
  if (errors.length > 0) {
    const attributes = { importId: context.importId, newEventSequence, errors };
    context.logger.warn("Compaction completed with errors — marker preserved for next attempt", attributes);
  }
  const pendingCompactionCount = await countPendingCompactionMarkers(datastoreDir);
  await updateHealthSidecar(datastoreDir, datastoreGuid, { pendingCompactionCount });
}

/** Gives what went wrong. */
async function compact(datastoreDir: string, compactionMarker: CompactionMarker): Promise<string[]> {
  try {
    const { complete, errors } = await compactPredecessors({ datastoreDir, compactionMarker });
    if (complete) await deleteCompactionMarker(datastoreDir, compactionMarker.eventSequence);
    return errors;
  } catch (error) {
    if (error instanceof FaultInjectedError) throw error;
    return [messageOf(error)];
  }
}
