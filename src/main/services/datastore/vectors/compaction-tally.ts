import { z } from "zod";

/** What a vault's embedded vector database still keeps on the disk although it was deleted. */
export interface CompactionTally {
  readonly deletedVectors: number;
}

export interface CompactionThresholds {
  /** Each vector takes a few kilobytes. */
  readonly minDeletedVectors: number;
}

export const EMPTY_TALLY: CompactionTally = { deletedVectors: 0 };

/** About 20 MB. To compact a collection writes much of it anew. */
const DEFAULT_THRESHOLDS: CompactionThresholds = { minDeletedVectors: 5_000 };

const StoredTallySchema = z.object({ deletedVectors: z.int().min(0) });

/** What is stored may be damaged. Then nothing counts as owed. */
export function normalizeCompactionTally(stored: unknown): CompactionTally {
  return StoredTallySchema.safeParse(stored).data ?? EMPTY_TALLY;
}

export function addToTally({ deletedVectors }: CompactionTally, count: number): CompactionTally {
  return { deletedVectors: deletedVectors + count };
}

export function subtractFromTally(tally: CompactionTally, compacted: CompactionTally): CompactionTally {
  return { deletedVectors: Math.max(tally.deletedVectors - compacted.deletedVectors, 0) };
}

export function meetsCompactionThreshold(
  { deletedVectors }: CompactionTally,
  { minDeletedVectors } = DEFAULT_THRESHOLDS,
): boolean {
  return deletedVectors >= minDeletedVectors;
}
