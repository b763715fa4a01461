import { z } from "zod";
import { readEventMetadata } from "../../../features/import-v2/packages/data-archive-marker.ts";
import { eventMetadataPath } from "../../../features/import-v2/packages/event-folders.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";

const VerificationFieldsSchema = z.object({ snapshotHash: z.string(), verifierVersion: z.string() });
export type VerificationFields = z.infer<typeof VerificationFieldsSchema>;

const PrunedMarkerSchema = VerificationFieldsSchema.extend({
  /** Milliseconds since the epoch. */
  prunedAt: z.number(),
  reclaimedBytes: z.number(),
});

/** Says in an event's `metadata.json` that its snapshot is given up. It is written before anything is deleted. */
export type PrunedMarker = z.infer<typeof PrunedMarkerSchema>;

export async function writePrunedMarker(
  datastoreDir: string,
  sequence: number,
  marker: PrunedMarker,
): Promise<void> {
  const path = eventMetadataPath(datastoreDir, sequence);
  const metadata = await readEventMetadata(datastoreDir, sequence);
  if (!metadata) {
    throw new Error(
      `Cannot record prune marker: no metadata.json for event sequence ${sequence} (${path}). Refusing to unlink the snapshot.`,
    );
  }
  await AtomicOperations.atomicWrite(path, JSON.stringify({ ...metadata, pruned: marker }, null, 2));
}

/** Whether the snapshot is given up. The marker itself may be damaged. */
export async function isPrunedMarkerDurable(datastoreDir: string, sequence: number): Promise<boolean> {
  const metadata = await readEventMetadata(datastoreDir, sequence);
  return metadata !== null && "pruned" in metadata;
}

/** Nothing for a snapshot that is still there; 0 where a damaged marker doesn't tell. */
export async function readPrunedBytes(datastoreDir: string, sequence: number): Promise<number | undefined> {
  const metadata = await readEventMetadata(datastoreDir, sequence);
  if (!metadata || !("pruned" in metadata)) return undefined;
  return PrunedMarkerSchema.safeParse(metadata.pruned).data?.reclaimedBytes ?? 0;
}

/** What the event's verification has left. Null without one. */
export async function readVerificationFields(
  datastoreDir: string,
  sequence: number,
): Promise<VerificationFields | null> {
  const metadata = await readEventMetadata(datastoreDir, sequence);
  return VerificationFieldsSchema.safeParse(metadata?.verification).data ?? null;
}
