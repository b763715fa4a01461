import { readFile } from "node:fs/promises";
import { z } from "zod";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { eventMetadataPath } from "./event-folders.ts";
import { SourceManifestContentSchema } from "./source-manifest.ts";

export const DataArchivePrunedMarkerSchema = z.object({
  /** Milliseconds since the epoch. */
  prunedAt: z.number(),
  reclaimedBytes: z.number(),
  /** The rewind that had undone the event. */
  rewindTipSequence: z.number(),
  /**
   * What was there, as its manifest told: whether newer archives have all of it changes when the source goes back. Nothing
   * in markers of earlier versions.
   */
  archive: SourceManifestContentSchema.shape.archive.optional(),
});

/**
 * Says in an event's `metadata.json` that the archive of its source is given up. It is written before anything is
 * deleted: an event that has both the marker and the archive still has a deletion to finish.
 */
export type DataArchivePrunedMarker = z.infer<typeof DataArchivePrunedMarkerSchema>;

const MetadataSchema = z.record(z.string(), z.unknown());

/** The archive of an event has to stay. */
export class DataArchiveReclaimError extends Error {
  override readonly name = "DataArchiveReclaimError";
}

/** All that is written there, whoever wrote it. Null without a file. */
export async function readEventMetadata(
  datastoreDir: string,
  eventSequence: number,
): Promise<Record<string, unknown> | null> {
  let text: string;
  try {
    text = await readFile(eventMetadataPath(datastoreDir, eventSequence), "utf8");
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return null;
    throw error;
  }
  return MetadataSchema.parse(JSON.parse(text));
}

/** Whether the archive is given up. The marker itself may be damaged. */
export async function hasDataArchivePrunedMarker(
  datastoreDir: string,
  eventSequence: number,
): Promise<boolean> {
  const metadata = await readEventMetadata(datastoreDir, eventSequence);
  return metadata !== null && "dataArchivePruned" in metadata;
}

export async function readDataArchivePrunedMarker(
  datastoreDir: string,
  eventSequence: number,
): Promise<DataArchivePrunedMarker | null> {
  const metadata = await readEventMetadata(datastoreDir, eventSequence);
  return DataArchivePrunedMarkerSchema.safeParse(metadata?.dataArchivePruned).data ?? null;
}

export async function writeDataArchivePrunedMarker(
  datastoreDir: string,
  eventSequence: number,
  marker: DataArchivePrunedMarker,
): Promise<void> {
  const path = eventMetadataPath(datastoreDir, eventSequence);
  const metadata = await readEventMetadata(datastoreDir, eventSequence);
  if (!metadata) {
    throw new DataArchiveReclaimError(
      `Cannot record data-archive-pruned marker: no metadata.json for event ${eventSequence} (${path}). Refusing to delete data/.`,
    );
  }
  const marked = { ...metadata, dataArchivePruned: marker };
  await AtomicOperations.atomicWrite(path, JSON.stringify(marked, null, 2));
}
