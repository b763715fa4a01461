import { createEventRecord, insertRewindEvent } from "../../../database/vault/events/event-writers.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { RewindEventData } from "./rewind-marker.ts";

/** Enters a rewind into the vault's history, with all that belongs to it or nothing. */
export async function recordRewindEvent(
  vault: WorkerDbClient,
  eventGuid: string,
  eventData: RewindEventData,
): Promise<void> {
  // Nobody else uses this thread's connection while the writer of the event waits.
  await vault.execute("BEGIN IMMEDIATE");
  try {
    const eventId = await createEventRecord(vault, "rewind", eventGuid);
    await insertRewindEvent(vault, { ...eventData, eventId });
    await vault.execute("COMMIT");
  } catch (error) {
    if (vault.raw.inTransaction) await vault.execute("ROLLBACK");
    throw error;
  }
}
