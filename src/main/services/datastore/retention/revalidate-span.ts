import { z } from "zod";
import { readEventMetadata } from "../../../features/import-v2/packages/data-archive-marker.ts";
import type { DiffHash } from "../../../features/import-v2/packages/history/verification-marker.ts";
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
 * Whether the changes from which an event's state can be rebuilt are still those with which it was proven. To be called
 * in a thread.
 */
export async function revalidateSpan(datastoreDir: string, sequence: number): Promise<SpanValidation> {
  const metadata = await readEventMetadata(datastoreDir, sequence);
  const recorded = VerifiedSpanSchema.safeParse(metadata?.verification).data?.verifiedDiffHashes ?? [];
  return compareSpanHashes(recorded, await hashLaterDiffs(datastoreDir, sequence));
}

export function compareSpanHashes(recorded: readonly DiffHash[], live: readonly DiffHash[]): SpanValidation {
  if (recorded.length === 0) return { ok: false, reason: "no-recorded-hashes", sequence: null };
  const drifts = [...findMissing(recorded, live), ...findMissing(live, recorded)];
  if (drifts.length === 0) return { ok: true };
  return { ok: false, reason: "hash-drift", sequence: drifts.reduce((a, b) => Math.min(a, b)) };
}

/** The sequences of the entries that the other list lacks or tells otherwise. */
function findMissing(entries: readonly DiffHash[], others: readonly DiffHash[]): number[] {
  const hashes = new Map(others.map(({ sequence, hash }) => [sequence, hash]));
  return entries
    .filter(({ sequence, hash }) => hashes.get(sequence) !== hash)
    .map(({ sequence }) => sequence);
}
