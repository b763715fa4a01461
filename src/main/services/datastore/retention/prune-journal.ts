/*
 * Keeps a marker file for each removal in progress, so that an interrupted one can be found and
 * settled later. Two journals share one class and differ in the kind that goes into the file name
 * and in the schema that checks what is read back. The exported functions fill in the schema
 * version and the start time. Pending markers come back as a sorted list, which `recoverEach` can
 * work through with a recovery function that the caller supplies.
 */
import { readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { PruneOutcome } from "../packages/datastore-open-pipeline.ts";

const log = OTelLoggerFactory.getLogger("kestrune.datastore.prune");

/**
 * Written into the marker and demanded again on reading. After a change of this text, markers
 * already on disk would be skipped as malformed.
 */
const PRUNE_SCHEMA_VERSION = "kestrune.prune-pending.v1";
const TAIL_PRUNE_SCHEMA_VERSION = "kestrune.tail-prune-pending.v1";

const EventMarkerFields = {
  eventSequence: z.int().min(0),
  /** Milliseconds since the epoch. */
  startedAt: z.number(),
};

const PrunePendingMarkerSchema = z.object({
  schemaVersion: z.literal(PRUNE_SCHEMA_VERSION),
  ...EventMarkerFields,
});
export type PrunePendingMarker = z.infer<typeof PrunePendingMarkerSchema>;

const TailPrunePendingMarkerSchema = z.object({
  schemaVersion: z.literal(TAIL_PRUNE_SCHEMA_VERSION),
  ...EventMarkerFields,
  /** The rewind that becomes permanent. */
  rewindTipSequence: z.int(),
});
export type TailPrunePendingMarker = z.infer<typeof TailPrunePendingMarkerSchema>;

interface PendingMarker {
  readonly eventSequence: number;
}

/** Files in a datastore's folder, one for each event from which something is being removed. */
class PruneJournal<Marker extends PendingMarker> {
  readonly #kind: string;
  readonly #schema: z.ZodType<Marker>;
  readonly #namePattern: RegExp;

  constructor(kind: "prune" | "tail-prune", schema: z.ZodType<Marker>) {
    this.#kind = kind;
    this.#schema = schema;
    // The anchors keep the two journals apart in the same folder: the pattern for "prune" accepts
    // `.prune-pending-12.json` but not `.tail-prune-pending-12.json`. It has to agree with
    // `#pathOf`, or written markers would not be found.
    this.#namePattern = new RegExp(`^\\.${kind}-pending-\\d+\\.json$`);
  }

  async write(datastoreDir: string, marker: Marker): Promise<void> {
    // The name depends on the kind and the event alone, so a second marker of the same kind for an
    // event replaces the first.
    const path = this.#pathOf(datastoreDir, marker.eventSequence);
    await AtomicOperations.atomicWrite(path, JSON.stringify(marker, null, 2));
  }

  async delete(datastoreDir: string, eventSequence: number): Promise<void> {
    // With `force` a missing file is no error, so deleting twice does no harm.
    await rm(this.#pathOf(datastoreDir, eventSequence), { force: true });
  }

  /** The oldest event comes first. */
  async readPending(datastoreDir: string): Promise<Marker[]> {
    const entries = await readdir(datastoreDir).catch(() => []);
    const markers: Marker[] = [];
    for (const entry of entries.filter((name) => this.#namePattern.test(name))) {
      // Caught for each file, so that one damaged marker doesn't hide the others. The file stays
      // in the folder and is reported again at the next read.
      try {
        markers.push(this.#schema.parse(JSON.parse(await readFile(join(datastoreDir, entry), "utf8"))));
      } catch (error) {
        log.warn(`Skipping malformed ${this.#kind}-pending marker`, { entry, error: messageOf(error) });
      }
    }
    // Names don't sort by number, as "10" comes before "9" in text, so the parsed sequences are
    // compared.
    return markers.sort((a, b) => a.eventSequence - b.eventSequence);
  }

  #pathOf(datastoreDir: string, eventSequence: number): string {
    return join(datastoreDir, `.${this.#kind}-pending-${eventSequence}.json`);
  }
}

const pruneJournal = new PruneJournal("prune", PrunePendingMarkerSchema);
const tailPruneJournal = new PruneJournal("tail-prune", TailPrunePendingMarkerSchema);

export function writePruneJournal(datastoreDir: string, eventSequence: number): Promise<void> {
  // `as const` keeps the version's literal type, which the marker type requires.
  const marker = { schemaVersion: PRUNE_SCHEMA_VERSION, eventSequence, startedAt: Date.now() } as const;
  return pruneJournal.write(datastoreDir, marker);
}

export function deletePruneJournal(datastoreDir: string, eventSequence: number): Promise<void> {
  return pruneJournal.delete(datastoreDir, eventSequence);
}

export function readPendingPruneMarkers(datastoreDir: string): Promise<PrunePendingMarker[]> {
  return pruneJournal.readPending(datastoreDir);
}

export function writeTailPruneJournal(
  datastoreDir: string,
  eventSequence: number,
  rewindTipSequence: number,
): Promise<void> {
  return tailPruneJournal.write(datastoreDir, {
    schemaVersion: TAIL_PRUNE_SCHEMA_VERSION,
    eventSequence,
    rewindTipSequence,
    startedAt: Date.now(),
  });
}

export function deleteTailPruneJournal(datastoreDir: string, eventSequence: number): Promise<void> {
  return tailPruneJournal.delete(datastoreDir, eventSequence);
}

export function readPendingTailPruneMarkers(datastoreDir: string): Promise<TailPrunePendingMarker[]> {
  return tailPruneJournal.readPending(datastoreDir);
}

/** Ends or takes back each interrupted removal. One that fails is tried again at the next start. */
export async function recoverEach<Marker extends PendingMarker>(
  markers: readonly Marker[],
  failure: string,
  recover: (marker: Marker) => Promise<"rolled-forward" | "abandoned">,
): Promise<PruneOutcome[]> {
  const outcomes: PruneOutcome[] = [];
  // One at a time and in the given order: a later event waits until the earlier one has settled.
  for (const marker of markers) {
    const { eventSequence } = marker;
    try {
      outcomes.push({ eventSequence, outcome: await recover(marker) });
    } catch (caught) {
      // A failure becomes an outcome and the loop goes on, so three markers give three outcomes
      // even if the second throws. Removing the marker is left to `recover`.
      const error = messageOf(caught);
      log.warn(failure, { eventSequence, error });
      outcomes.push({ eventSequence, outcome: "failed", error });
    }
  }
  return outcomes;
}
