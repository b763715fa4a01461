/*
 * Stores the notes about files that a newer event has taken over and earlier events can drop.
 * There is one JSON file per taking event in the datastore folder, written atomically, read back
 * for the compaction and deleted when that is complete. A marker that stays behind is the record
 * that work is still pending.
 */
import { readdir, readFile, unlink } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.compaction");

export const COMPACTION_SCHEMA_VERSION = "kestrune.compaction-pending.v1";

const Sequence = z.int().min(0);

const CompactionMarkerSchema = z.object({
  schemaVersion: z.literal(COMPACTION_SCHEMA_VERSION),
  /** The event that now has copies of the files. */
  eventSequence: Sequence,
  predecessorEventSequence: Sequence,
  /** What the predecessor can do without. */
  unchangedHashes: z.array(z.string()),
  /** What older events can do without. */
  resurrectEntries: z.array(z.object({ hash: z.string(), sourceEventSequence: Sequence })),
  createdAt: z.string(),
});

/** Names the files that an event has taken over from earlier ones, and that these still hold too. */
export type CompactionMarker = z.infer<typeof CompactionMarkerSchema>;

export async function writeCompactionMarker(datastoreDir: string, marker: CompactionMarker): Promise<void> {
  const { eventSequence, unchangedHashes, resurrectEntries } = marker;
  const text = JSON.stringify(marker, null, 2);
  // The name comes from the event alone, so a second marker for the same event replaces the first.
  await AtomicOperations.atomicWrite(compactionMarkerPath(datastoreDir, eventSequence), text);
  log.info("Wrote compaction-pending marker", {
    eventSequence,
    unchangedCount: unchangedHashes.length,
    resurrectCount: resurrectEntries.length,
  });
}

/** The oldest event comes first. */
export async function readCompactionMarkers(datastoreDir: string): Promise<CompactionMarker[]> {
  const markers: CompactionMarker[] = [];
  for (const entry of await listMarkerFiles(datastoreDir)) {
    try {
      const text = await readFile(join(datastoreDir, entry), "utf8");
      // Parsing throws on bad JSON and on a wrong shape alike; either way this file is skipped and
      // the rest are read.
      markers.push(CompactionMarkerSchema.parse(JSON.parse(text)));
    } catch (error) {
      log.warn("Skipping malformed compaction marker", { entry, error: messageOf(error) });
    }
  }
  // Sorted by number, because by name event 10 would come before event 2.
  return markers.sort((a, b) => a.eventSequence - b.eventSequence);
}

export async function countPendingCompactionMarkers(datastoreDir: string): Promise<number> {
  // Counts by file name without opening anything, so a malformed marker that readCompactionMarkers
  // skips still counts as pending.
  return (await listMarkerFiles(datastoreDir)).length;
}

export async function deleteCompactionMarker(datastoreDir: string, eventSequence: number): Promise<void> {
  try {
    await unlink(compactionMarkerPath(datastoreDir, eventSequence));
  } catch (error) {
    // A marker that is already gone is as good as deleted, but isn't logged as a deletion.
    if (hasErrorCode(error, "ENOENT")) return;
    throw error;
  }
  log.info("Deleted compaction-pending marker", { eventSequence });
}

async function listMarkerFiles(datastoreDir: string): Promise<string[]> {
  // A folder that can't be listed yields no markers rather than an error, so the count is then 0.
  const names = await readdir(datastoreDir).catch(() => []);
  return names.filter((name) => /^\.compaction-pending-\d+\.json$/.test(name));
}

export function compactionMarkerPath(datastoreDir: string, eventSequence: number): string {
  return join(datastoreDir, `.compaction-pending-${eventSequence}.json`);
}
