import { z } from "zod";

/** What a vault's embedded vector database still keeps on the disk although it was deleted. */
export interface CompactionTally {
  readonly deletedVectors: number;
  /** When the first of them was deleted, in milliseconds since the Unix epoch. Earlier versions didn't note it. */
  readonly owedSince?: number | undefined;
}

export interface CompactionThresholds {
  /** Each vector takes a few kilobytes. */
  readonly minDeletedVectors: number;
  /** What was deleted stays on the disk until then, however little it is. */
  readonly maxAgeMs: number;
}

export const EMPTY_TALLY: CompactionTally = { deletedVectors: 0 };

/** About 20 MB, or a day. To compact a collection writes much of it anew. */
const DEFAULT_THRESHOLDS: CompactionThresholds = { minDeletedVectors: 5_000, maxAgeMs: 86_400_000 };

const StoredTallySchema = z.object({ deletedVectors: z.int().min(0), owedSince: z.int().min(0).optional() });

/** What is stored may be damaged. Then nothing counts as owed. */
export function normalizeCompactionTally(stored: unknown): CompactionTally {
  return StoredTallySchema.safeParse(stored).data ?? EMPTY_TALLY;
}

export function addToTally(tally: CompactionTally, count: number, now: number): CompactionTally {
  return dateTally({ ...tally, deletedVectors: tally.deletedVectors + count }, now);
}

/** What is left was deleted while the compaction ran. */
export function subtractFromTally(
  { deletedVectors }: CompactionTally,
  compacted: CompactionTally,
  now: number,
): CompactionTally {
  return dateTally({ deletedVectors: Math.max(deletedVectors - compacted.deletedVectors, 0) }, now);
}

/** Has a debt that has no date yet, or one that is still to come, count from now on. */
export function dateTally(tally: CompactionTally, now: number): CompactionTally {
  if (tally.deletedVectors === 0) return EMPTY_TALLY;
  return { ...tally, owedSince: Math.min(tally.owedSince ?? now, now) };
}

export function meetsCompactionThreshold(
  { deletedVectors, owedSince }: CompactionTally,
  now: number,
  { minDeletedVectors, maxAgeMs } = DEFAULT_THRESHOLDS,
): boolean {
  return deletedVectors >= minDeletedVectors || (owedSince !== undefined && now - owedSince >= maxAgeMs);
}
