/*
 * Gathers what the prune plan has to know of each event. The event list comes from the paged
 * history and the former events, the rewind targets from the vault's database, and the snapshot
 * sizes from the files themselves. A caller that already holds the event list can pass it in,
 * which saves reading the history again.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { eventPackageDir } from "../../../features/import-v2/packages/event-folders.ts";
import { BLOCKS_CSV_FILENAME } from "../../../features/import-v2/packages/event-package.ts";
import {
  type FormerEvent,
  listFormerEvents,
} from "../../../features/import-v2/packages/history/former-events.ts";
import { queryDatastoreHistory } from "../../../features/import-v2/packages/history/query-datastore-history.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { mapConcurrently } from "../../../libs/map-concurrently.ts";
import type { PruneLinkInput } from "./prune-plan.ts";

const HISTORY_PAGE_ROWS = 100;
const FILES_AT_ONCE = 32;

export interface PrunedDatastore {
  readonly vaultDb: QueryConnection;
  readonly datastoreGuid: string;
  readonly datastoreDir: string;
}

export interface StoredRewind {
  /** The event that the rewind itself is. */
  readonly eventSequence: number;
  /**
   * The event gone back to. What lies after it, up to and including `sourceTipSequence`, is the
   * span that was undone.
   */
  readonly targetSequence: number;
  readonly sourceTipSequence: number;
}

export type SequencedEvent = Pick<FormerEvent, "eventSequence" | "eventType" | "verdict" | "verdictFresh">;

/** What there is to know of each event that has a number, the newest first, also from before the vault was rebuilt. */
export async function buildPruneLinkInputs(
  datastore: PrunedDatastore,
  listed?: readonly SequencedEvent[],
): Promise<PruneLinkInput[]> {
  const { vaultDb, datastoreGuid, datastoreDir } = datastore;
  // Both conditions count: a stale verdict doesn't qualify, and neither does a fresh one of
  // another kind.
  const events = (listed ?? (await listSequencedEvents(datastore))).map(({ eventSequence, ...event }) => ({
    sequence: eventSequence,
    freshlyVerified: event.verdictFresh && event.verdict === "v2-invertibility",
  }));
  // The highest number in the list is the tip, so a list passed in must be complete, or an older
  // event would be marked as the tip. An empty list gives minus infinity, which no event matches.
  const tip = events.reduce((highest, { sequence }) => Math.max(highest, sequence), Number.NEGATIVE_INFINITY);
  const targets = new Set(listRewinds(vaultDb, datastoreGuid).map(({ targetSequence }) => targetSequence));
  return mapConcurrently(events, FILES_AT_ONCE, async ({ sequence, freshlyVerified }) => {
    // Null and 0 differ here: an empty file still counts as a snapshot with 0 bytes to reclaim, a
    // missing one doesn't.
    const size = await measureSnapshot(datastoreDir, sequence);
    return {
      sequence,
      isTip: sequence === tip,
      hasSnapshot: size !== null,
      freshlyVerified,
      isRewindTarget: targets.has(sequence),
      reclaimBytes: size ?? 0,
    };
  });
}

export function listRewinds(vaultDb: QueryConnection, datastoreGuid: string): StoredRewind[] {
  return vaultDb.all<StoredRewind>(
    `SELECT event_sequence AS eventSequence, target_sequence AS targetSequence,
       source_tip_sequence AS sourceTipSequence
     FROM event_rewind WHERE datastore_guid = ?`,
    datastoreGuid,
  );
}

export function snapshotPath(datastoreDir: string, sequence: number): string {
  return join(eventPackageDir(datastoreDir, sequence), BLOCKS_CSV_FILENAME);
}

/** Null without a snapshot. */
export async function measureSnapshot(datastoreDir: string, sequence: number): Promise<number | null> {
  try {
    return (await stat(snapshotPath(datastoreDir, sequence))).size;
  } catch (error) {
    // Only a missing file means that there is no snapshot. Another error, such as denied access,
    // is thrown, so it can't pass for a snapshot already gone.
    if (hasErrorCode(error, "ENOENT")) return null;
    throw error;
  }
}

/** The newest first. */
export async function listSequencedEvents(datastore: PrunedDatastore): Promise<SequencedEvent[]> {
  const { vaultDb, datastoreGuid } = datastore;
  const events: SequencedEvent[] = [];
  let cursor: string | undefined;
  // The first page is asked for without a cursor, and a page that brings no further cursor is the
  // last.
  do {
    const page = queryDatastoreHistory(vaultDb, datastoreGuid, HISTORY_PAGE_ROWS, cursor);
    for (const { eventSequence, ...event } of page.rows) {
      // Compared with null so that event 0 is kept.
      if (eventSequence !== null) events.push({ ...event, eventSequence });
    }
    cursor = page.nextCursor;
  } while (cursor !== undefined);
  // Nothing is sorted here, so the order rests on the former events being older than those in the
  // history.
  return [...events, ...(await listFormerEvents(datastore))];
}
