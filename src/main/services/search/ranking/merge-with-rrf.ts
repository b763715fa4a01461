export interface RrfListItem {
  /** The same in both lists for the same block. */
  readonly id: string;
  /** Its position in its own list, from 1. */
  readonly rank: number;
  readonly originalScore: number;
}

export interface RrfCandidate {
  readonly id: string;
  readonly rrfScore: number;
  readonly ftsRank: number | null;
  readonly vectorRank: number | null;
  readonly ftsScore: number | null;
  readonly vectorScore: number | null;
  readonly matchSource: "fts" | "vector" | "both";
}

export interface RrfOptions {
  /** The higher, the less the first places of a list count before the others. */
  readonly k?: number;
  readonly limit?: number;
  readonly ftsWeight?: number;
  readonly vectorWeight?: number;
}

type Found = Pick<RrfCandidate, "ftsRank" | "vectorRank" | "ftsScore" | "vectorScore"> & { score: number };

// The usual constant of this ranking.
const DEFAULT_K = 60;
const DEFAULT_LIMIT = 100;

/**
 * Joins what was found by word and by meaning into one list, the best first. The scores of the two can't be compared, so
 * that only the places in the lists count.
 */
export function mergeWithRrf(
  ftsList: readonly RrfListItem[],
  vectorList: readonly RrfListItem[],
  { k = DEFAULT_K, limit = DEFAULT_LIMIT, ftsWeight = 1, vectorWeight = 1 }: RrfOptions = {},
): RrfCandidate[] {
  const candidates = new Map<string, Found>();
  const add = (id: string, score: number, place: Partial<Found>) => {
    const known = candidates.get(id) ?? NOT_FOUND;
    candidates.set(id, { ...known, ...place, score: known.score + score });
  };
  for (const { id, rank, originalScore } of ftsList) {
    add(id, ftsWeight / (k + rank), { ftsRank: rank, ftsScore: originalScore });
  }
  for (const { id, rank, originalScore } of vectorList) {
    add(id, vectorWeight / (k + rank), { vectorRank: rank, vectorScore: originalScore });
  }
  return [...candidates]
    .toSorted(([, one], [, other]) => other.score - one.score)
    .slice(0, limit)
    .map(([id, { score, ...places }]) => ({
      id,
      rrfScore: score,
      ...places,
      matchSource: places.ftsRank === null ? "vector" : places.vectorRank === null ? "fts" : "both",
    }));
}

const NOT_FOUND: Found = { score: 0, ftsRank: null, vectorRank: null, ftsScore: null, vectorScore: null };
