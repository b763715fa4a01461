import { z } from "zod";
import { readEventMetadata } from "../../../features/import-v2/packages/data-archive-marker.ts";
import type { DiffHash } from "../../../features/import-v2/packages/history/verification-marker.ts";
import { hasLaterSnapshot } from "./has-later-snapshot.ts";
import { hashLaterDiffs } from "./hash-later-diffs.ts";

export type SpanValidation =
  | { readonly ok: true }
  | {
      readonly ok: false;
      readonly reason: string;
      /** The oldest event whose changes are not what they were. */
      readonly sequence: number | null;
    };

const VerifiedSpanSchema = z.object({
  verifiedDiffHashes: z.array(z.object({ sequence: z.int(), hash: z.string() })),
});

/**
 * Whether the changes from which an event's state can be rebuilt are still those with which it was proven, and there is a later
 * state that is whole. To be called in a thread.
 */
export async function revalidateSpan(datastoreDir: string, sequence: number): Promise<SpanValidation> {
  if (!(await hasLaterSnapshot(datastoreDir, sequence))) {
    return { ok: false, reason: "newest-snapshot", sequence: null };
  }
  const recorded = await readRecordedHashes(datastoreDir, sequence);
  return compareSpanHashes(recorded, await hashLaterDiffs(datastoreDir, sequence));
}

/**
 * The same for an event whose snapshot is gone. Since then others may have followed, each of which has its own proof
 * that it leads back to the one before.
 */
export async function revalidatePrunedSpan(datastoreDir: string, sequence: number): Promise<boolean> {
  const recorded = await readRecordedHashes(datastoreDir, sequence);
  const last = recorded.reduce((latest, diff) => Math.max(latest, diff.sequence), sequence);
  const live = await hashLaterDiffs(datastoreDir, sequence);
  return compareSpanHashes(
    recorded,
    live.filter((diff) => diff.sequence <= last),
  ).ok;
}

export function compareSpanHashes(recorded: readonly DiffHash[], live: readonly DiffHash[]): SpanValidation {
  if (recorded.length === 0) return { ok: false, reason: "no-recorded-hashes", sequence: null };
  const drifts = [...findMissing(recorded, live), ...findMissing(live, recorded)];
  if (drifts.length === 0) return { ok: true };
  return { ok: false, reason: "hash-drift", sequence: drifts.reduce((a, b) => Math.min(a, b)) };
}

async function readRecordedHashes(datastoreDir: string, sequence: number): Promise<readonly DiffHash[]> {
  const metadata = await readEventMetadata(datastoreDir, sequence);
  return VerifiedSpanSchema.safeParse(metadata?.verification).data?.verifiedDiffHashes ?? [];
}

/** The sequences of the entries that the other list lacks or tells otherwise. */
function findMissing(entries: readonly DiffHash[], others: readonly DiffHash[]): number[] {
  const hashes = new Map(others.map(({ sequence, hash }) => [sequence, hash]));
  return entries
    .filter(({ sequence, hash }) => hashes.get(sequence) !== hash)
    .map(({ sequence }) => sequence);
}
